/**
 * Makes one record of two versions: the device's, with what wasn't sent yet, and the server's. What the device says
 * wins, and what it leaves out comes from the server. Where an earlier version is known that both had, it tells who has
 * changed a value, and then emptying one is a change, too.
 */
import { isRecord, toRecords } from '@/common/values'
import type { StoredRecord } from './stored'
import { isSameValue } from './versions'

/** What the server numbers and counts itself. */
const KEPT_BY_SERVER = new Set(
  [
    'id no versionNo visitId examNum medicineId followId contractorId houseNum infoNum barcodeNum empiId tenantId',
    'createUser createDept createTime updateUser updateTime addFollowUpTimes',
  ].flatMap((names) => names.split(' ')),
)

/** Each save of a household writes these into all that it holds, whatever was changed. */
const MARKS = ['infoModStat', 'modState', 'modStat']

/** By the first of these that two rows both have it is clear whether they are about the same. */
const NAMES = [
  ...['signaTime', 'certNumId', 'residentName', 'drugName', 'drugNames', 'foodName', 'historyName'],
  'familyMember',
]
/** The server's numbers go before the rest: a new contract may begin on the day of one that was terminated. */
const NUMBERS = ['id', 'medicineId', 'no']
/** One person may sign several contracts, which only their time tells apart until the server has numbered them. */
const IDENTIFIERS = [...NUMBERS, 'signaTime', 'infoNum']

/** Of these a record knows whose it is, or a household which one it is. */
const OF_RESIDENT = ['houseNum', 'infoNum', 'barcodeNum', 'empiId']

/** As if it had never been on the server, nor any row of its lists. */
export const omitServerKeys = (record: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(record)
      .filter(([key]) => !KEPT_BY_SERVER.has(key) || OF_RESIDENT.includes(key))
      .map(([key, value]) => [
        key,
        Array.isArray(value) && areRows(value) ? toRecords(value).map(omitServerKeys) : value,
      ]),
  )

const isEmpty = (value: unknown) => isSameValue(value, undefined)

/** New rows have the identifier 0. */
const isNamed = (value: unknown) => !isEmpty(value) && !isSameValue(value, 0)

const byFirstOf = (keys: readonly string[]) => (one: StoredRecord, other: StoredRecord) => {
  const key = keys.find((name) => isNamed(one[name]) && isNamed(other[name]))
  return key !== undefined && isSameValue(one[key], other[key])
}

const isNumbered = (row: StoredRecord) => NUMBERS.some((name) => isNamed(row[name]))

/**
 * Two doctors may sign a household for the same day: a contract without a number isn't another doctor's that has one,
 * unless that doctor stood in it `before`, too.
 */
function isColleagues(one: StoredRecord, other: StoredRecord, before: readonly (StoredRecord | undefined)[]) {
  if (isNumbered(one) === isNumbered(other) || isEmpty(other.contractDocId)) return false
  const doctors = [one, ...before].map((row) => row?.contractDocId).filter((doctor) => !isEmpty(doctor))
  return doctors.length > 0 && !doctors.some((doctor) => isSameValue(doctor, other.contractDocId))
}

/**
 * For each row of the one list the row of the other that is the same drug, person or contract, if there is one. `before`
 * are the earlier versions of the first ones.
 */
function pairRows(
  rows: readonly StoredRecord[],
  others: readonly StoredRecord[],
  before: readonly ReadonlyMap<StoredRecord, StoredRecord>[] = [],
) {
  const pairs = new Map<StoredRecord, StoredRecord>()
  const left = new Set(others)
  for (const isPair of [isSameValue, ...[NUMBERS, IDENTIFIERS, NAMES].map(byFirstOf)]) {
    for (const row of rows) {
      const former = before.map((versions) => versions.get(row))
      const isSameRow = (one: StoredRecord) => isPair(row, one) && !isColleagues(row, one, former)
      const other = pairs.has(row) ? undefined : [...left].find(isSameRow)
      if (other && left.delete(other)) pairs.set(row, other)
    }
  }
  return pairs
}

/** The same drug, person or contract in another list, if it is there. */
export const findCounterpart = <Row extends StoredRecord>(row: StoredRecord, rows: readonly Row[]) =>
  pairRows([row], rows).get(row) as Row | undefined

const contentOf = (row: StoredRecord): StoredRecord =>
  Object.fromEntries(Object.entries(row).filter(([key]) => !KEPT_BY_SERVER.has(key) && !MARKS.includes(key)))

/** Archives list each disease, also those that nobody has asked about. */
const isUnanswered = ({ historyHave, value }: StoredRecord) => historyHave === '无' && isEmpty(value)

const isUnchanged = (row: StoredRecord, earlier: StoredRecord | undefined) =>
  !!earlier && isSameValue(contentOf(row), contentOf(earlier))

function joinRows(
  own: readonly StoredRecord[],
  server: readonly StoredRecord[],
  earlier: readonly (readonly StoredRecord[])[],
): StoredRecord[] {
  const ownBefore = earlier.map((rows) => pairRows(own, rows))
  const theirs = pairRows(own, server, ownBefore)
  const theirsBefore = earlier.map((rows) => pairRows(server, rows))
  const kept = own.flatMap((row): StoredRecord[] => {
    const before = ownBefore.map((pairs) => pairs.get(row))
    const their = theirs.get(row)
    const isUntouched = [row, ...before].every((one) => !one || isUnanswered(one))
    if (their) return [isUntouched ? their : mergeRecords(row, their, before)]
    const isRemovedThere = isUnchanged(row, before[0])
    return isRemovedThere ? [] : [row]
  })
  const paired = new Set(theirs.values())
  const added = server.filter((row) => {
    const isRemovedHere = theirsBefore.some((pairs) => isUnchanged(row, pairs.get(row)))
    return !paired.has(row) && !isRemovedHere
  })
  return [...kept, ...added]
}

const areRows = (value: unknown) => isEmpty(value) || (Array.isArray(value) && value.every(isRecord))

function joinValues(own: unknown, server: unknown, earlier: readonly unknown[]): unknown {
  // The server's spelling, or each download would have something to write.
  if (isSameValue(own, server)) return server ?? own
  if (areRows(own) && areRows(server)) {
    if (earlier.length && earlier.every((value) => isSameValue(own, value))) return server
    return joinRows(toRecords(own), toRecords(server), earlier.map(toRecords<StoredRecord>))
  }
  if (earlier.some((value) => isSameValue(value, server))) return own
  if (isSameValue(own, earlier[0])) return server
  if (isRecord(own) && isRecord(server)) {
    return mergeRecords(
      own,
      server,
      earlier.map((value) => (isRecord(value) ? value : undefined)),
    )
  }
  return isEmpty(own) ? server : own
}

/**
 * The first of the earlier versions is the last one that both had, if there was any. Others may have reached the server:
 * what it says like them is no news.
 */
export function mergeRecords(
  own: StoredRecord,
  server: StoredRecord,
  earlier: readonly (StoredRecord | undefined)[] = [],
): StoredRecord {
  // The archive's number in a contract goes with whoever signs it, and either side may have named somebody else.
  const isOtherSigner = 'contractor' in own && !isSameValue(own.certNumId, server.certNumId)
  const joined = Object.keys({ ...server, ...own }).map((key) => {
    const isKeptByServer = KEPT_BY_SERVER.has(key) && !(isOtherSigner && key === 'infoNum')
    if (isKeptByServer) return [key, isEmpty(server[key]) ? own[key] : server[key]]
    return [
      key,
      joinValues(
        own[key],
        server[key],
        earlier.map((version) => version?.[key]),
      ),
    ]
  })
  return Object.fromEntries(joined.filter(([, value]) => value !== undefined))
}

function completeValue(answered: unknown, sent: unknown): unknown {
  if (isEmpty(answered)) return sent
  if (isRecord(answered) && isRecord(sent)) return completeServerRecord(answered, sent)
  if (!areRows(answered) || !areRows(sent)) return answered
  const [rows, sentRows] = [toRecords(answered), toRecords(sent)]
  const pairs = pairRows(sentRows, rows)
  // Some servers name a row twice.
  const paired = [...pairs.values()]
  return [
    ...sentRows.map((row) => completeServerRecord(pairs.get(row) ?? {}, row)),
    ...rows.filter((row) => !paired.some((other) => isSameValue(row, other))),
  ]
}

/** What a server answers says nothing about what it leaves out, be it a value, a row or, by a 0, an identifier. */
export const completeServerRecord = (answer: StoredRecord, sent: StoredRecord): StoredRecord => ({
  ...sent,
  ...Object.fromEntries(
    Object.entries(answer)
      .filter(([key, value]) => isNamed(value) || !KEPT_BY_SERVER.has(key) || !isNamed(sent[key]))
      .map(([key, value]) => [key, completeValue(value, sent[key])]),
  ),
})
