/**
 * Merges the local version of a record, which has unsent changes, with the server's version. Local values win, and
 * missing ones come from the server. An earlier version that both sides had shows which side has changed a value, so
 * that a deleted value counts as a change, too.
 */
import { isRecord, toRecords } from '@/common/values'
import type { StoredRecord } from './stored-record'
import { isSameValue } from './versions'

/** Identifiers, times and counts that the server sets. */
const SERVER_KEYS = new Set(
  [
    'id no versionNo visitId examNum medicineId followId contractorId houseNum infoNum barcodeNum empiId tenantId',
    'createUser createDept createTime updateUser updateTime addFollowUpTimes',
  ].flatMap((names) => names.split(' ')),
)

/** Each save of a household writes these marks into all its members and contracts, even if they are unchanged. */
const EDIT_MARK_KEYS = ['infoModStat', 'modState', 'modStat']

/** Identify a row without a server identifier, such as a drug by its name. */
const NATURAL_KEYS = [
  ...['signaTime', 'certNumId', 'residentName', 'drugName', 'drugNames', 'foodName', 'historyName'],
  'familyMember',
]
/** Compared before all other keys, because a new contract can begin on the same day as a terminated one. */
const SERVER_ID_KEYS = ['id', 'medicineId', 'no']
/**
 * A resident can sign several contracts. Until the server has numbered them, they differ only by the time of signing.
 */
const CONTRACT_ID_KEYS = [...SERVER_ID_KEYS, 'signaTime', 'infoNum']

/** Server keys that identify the resident or household, and not the record itself. */
const RESIDENT_SERVER_KEYS = ['houseNum', 'infoNum', 'barcodeNum', 'empiId']

/** Removes what the server has added to a record and to the rows in its lists, as if they had never been uploaded. */
export const omitServerKeys = (record: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(record)
      .filter(([key]) => !SERVER_KEYS.has(key) || RESIDENT_SERVER_KEYS.includes(key))
      .map(([key, value]) => [
        key,
        Array.isArray(value) && isRowList(value) ? toRecords(value).map(omitServerKeys) : value,
      ]),
  )

const isEmpty = (value: unknown) => isSameValue(value, undefined)

/** 0 counts as empty, because new rows have it as their identifier. */
const isFilled = (value: unknown) => !isEmpty(value) && !isSameValue(value, 0)

/** Creates a function that compares two rows by the first key for which both have a value. */
const createRowMatcher = (keys: readonly string[]) => (row: StoredRecord, otherRow: StoredRecord) => {
  const key = keys.find((name) => isFilled(row[name]) && isFilled(otherRow[name]))
  return key !== undefined && isSameValue(row[key], otherRow[key])
}

const hasServerId = (row: StoredRecord) => SERVER_ID_KEYS.some((name) => isFilled(row[name]))

/**
 * Two doctors can sign contracts with a household on the same day. So a contract that the server has numbered isn't the
 * same as one without a number if their doctors differ, unless an earlier version has the same doctor.
 */
function isFromOtherDoctor(
  row: StoredRecord,
  otherRow: StoredRecord,
  earlierVersions: readonly (StoredRecord | undefined)[],
) {
  if (hasServerId(row) === hasServerId(otherRow) || isEmpty(otherRow.contractDocId)) return false
  const doctorIds = [row, ...earlierVersions]
    .map((version) => version?.contractDocId)
    .filter((doctorId) => !isEmpty(doctorId))
  return doctorIds.length > 0 && !doctorIds.some((doctorId) => isSameValue(doctorId, otherRow.contractDocId))
}

/**
 * Pairs the rows of two lists that are the same drug, person or contract. `earlierPairs` maps `rows` to their earlier
 * versions.
 */
function pairRows(
  rows: readonly StoredRecord[],
  otherRows: readonly StoredRecord[],
  earlierPairs: readonly ReadonlyMap<StoredRecord, StoredRecord>[] = [],
) {
  const pairs = new Map<StoredRecord, StoredRecord>()
  const unpairedOtherRows = new Set(otherRows)
  for (const isPair of [
    isSameValue,
    ...[SERVER_ID_KEYS, CONTRACT_ID_KEYS, NATURAL_KEYS].map(createRowMatcher),
  ]) {
    for (const row of rows) {
      const earlierVersions = earlierPairs.map((versions) => versions.get(row))
      const isSameRow = (candidate: StoredRecord) =>
        isPair(row, candidate) && !isFromOtherDoctor(row, candidate, earlierVersions)
      const counterpart = pairs.has(row) ? undefined : [...unpairedOtherRows].find(isSameRow)
      if (counterpart && unpairedOtherRows.delete(counterpart)) pairs.set(row, counterpart)
    }
  }
  return pairs
}

/** Finds the same drug, person or contract in another list. */
export const findCounterpart = <Row extends StoredRecord>(row: StoredRecord, rows: readonly Row[]) =>
  pairRows([row], rows).get(row) as Row | undefined

const omitServerAndEditKeys = (row: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(row).filter(([key]) => !SERVER_KEYS.has(key) && !EDIT_MARK_KEYS.includes(key)),
  )

/** Archives have an entry for each disease, even if the doctor hasn't asked about it. */
const isUnansweredDisease = ({ historyHave, value }: StoredRecord) => historyHave === '无' && isEmpty(value)

const isUnchanged = (row: StoredRecord, earlierRow: StoredRecord | undefined) =>
  !!earlierRow && isSameValue(omitServerAndEditKeys(row), omitServerAndEditKeys(earlierRow))

function mergeRows(
  localRows: readonly StoredRecord[],
  serverRows: readonly StoredRecord[],
  earlierLists: readonly (readonly StoredRecord[])[],
): StoredRecord[] {
  const earlierRowsByLocalRow = earlierLists.map((rows) => pairRows(localRows, rows))
  const serverRowByLocalRow = pairRows(localRows, serverRows, earlierRowsByLocalRow)
  const earlierRowsByServerRow = earlierLists.map((rows) => pairRows(serverRows, rows))
  const mergedRows = localRows.flatMap((row): StoredRecord[] => {
    const earlierVersions = earlierRowsByLocalRow.map((pairs) => pairs.get(row))
    const serverRow = serverRowByLocalRow.get(row)
    const wasDiseaseNeverAnswered = [row, ...earlierVersions].every((one) => !one || isUnansweredDisease(one))
    if (serverRow)
      return [wasDiseaseNeverAnswered ? serverRow : mergeRecords(row, serverRow, earlierVersions)]
    const wasDeletedOnServer = isUnchanged(row, earlierVersions[0])
    return wasDeletedOnServer ? [] : [row]
  })
  const pairedServerRows = new Set(serverRowByLocalRow.values())
  const addedRows = serverRows.filter((row) => {
    const wasDeletedLocally = earlierRowsByServerRow.some((pairs) => isUnchanged(row, pairs.get(row)))
    return !pairedServerRows.has(row) && !wasDeletedLocally
  })
  return [...mergedRows, ...addedRows]
}

const isRowList = (value: unknown) => isEmpty(value) || (Array.isArray(value) && value.every(isRecord))

function mergeValues(localValue: unknown, serverValue: unknown, earlierValues: readonly unknown[]): unknown {
  // Keeps the server's notation, so that the next download finds no difference.
  if (isSameValue(localValue, serverValue)) return serverValue ?? localValue
  if (isRowList(localValue) && isRowList(serverValue)) {
    if (earlierValues.length && earlierValues.every((value) => isSameValue(localValue, value)))
      return serverValue
    return mergeRows(
      toRecords(localValue),
      toRecords(serverValue),
      earlierValues.map(toRecords<StoredRecord>),
    )
  }
  if (earlierValues.some((value) => isSameValue(value, serverValue))) return localValue
  if (isSameValue(localValue, earlierValues[0])) return serverValue
  if (isRecord(localValue) && isRecord(serverValue)) {
    return mergeRecords(
      localValue,
      serverValue,
      earlierValues.map((value) => (isRecord(value) ? value : undefined)),
    )
  }
  return isEmpty(localValue) ? serverValue : localValue
}

/**
 * Merges two versions of a record. The first of `earlierVersions` is the last one that both sides had, or undefined. The
 * others may have been uploaded since, so a server value that equals theirs isn't a new change.
 */
export function mergeRecords(
  localRecord: StoredRecord,
  serverRecord: StoredRecord,
  earlierVersions: readonly (StoredRecord | undefined)[] = [],
): StoredRecord {
  // `infoNum` in a contract is the number of the signer's archive, so it changes together with the signer.
  const hasDifferentSigner =
    'contractor' in localRecord && !isSameValue(localRecord.certNumId, serverRecord.certNumId)
  const mergedEntries = Object.keys({ ...serverRecord, ...localRecord }).map((key) => {
    const isServerKey = SERVER_KEYS.has(key) && !(hasDifferentSigner && key === 'infoNum')
    if (isServerKey) return [key, isEmpty(serverRecord[key]) ? localRecord[key] : serverRecord[key]]
    return [
      key,
      mergeValues(
        localRecord[key],
        serverRecord[key],
        earlierVersions.map((version) => version?.[key]),
      ),
    ]
  })
  return Object.fromEntries(mergedEntries.filter(([, value]) => value !== undefined))
}

function mergeReplyValue(receivedValue: unknown, sentValue: unknown): unknown {
  if (isEmpty(receivedValue)) return sentValue
  if (isRecord(receivedValue) && isRecord(sentValue)) return withSentValues(receivedValue, sentValue)
  if (!isRowList(receivedValue) || !isRowList(sentValue)) return receivedValue
  const [receivedRows, sentRows] = [toRecords(receivedValue), toRecords(sentValue)]
  const receivedRowBySentRow = pairRows(sentRows, receivedRows)
  // Compared by value below, because some servers return a row twice.
  const pairedReceivedRows = [...receivedRowBySentRow.values()]
  return [
    ...sentRows.map((row) => withSentValues(receivedRowBySentRow.get(row) ?? {}, row)),
    ...receivedRows.filter((row) => !pairedReceivedRows.some((other) => isSameValue(row, other))),
  ]
}

/**
 * Completes a server's reply with the sent values. Values, rows and identifiers that the reply leaves out haven't
 * changed.
 */
export const withSentValues = (reply: StoredRecord, sentRecord: StoredRecord): StoredRecord => ({
  ...sentRecord,
  ...Object.fromEntries(
    Object.entries(reply)
      .filter(([key, value]) => isFilled(value) || !SERVER_KEYS.has(key) || !isFilled(sentRecord[key]))
      .map(([key, value]) => [key, mergeReplyValue(value, sentRecord[key])]),
  ),
})
