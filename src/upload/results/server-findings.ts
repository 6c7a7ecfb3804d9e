/** Requests the server's versions of doubtful rows, and decides which rows have to be held back. */
import { pullSuifangData } from '@/api/endpoints'
import type { FailureReason } from '@/api/request'
import { isNetworkError } from '@/common/errors'
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { hasAnyValue, isBlank, isRecord, toRecords, toText } from '@/common/values'
import { IN_LIST_SQL, inBatches } from '@/database/batches'
import type { BusinessTable } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildRevertedRowCondition } from '@/database/unsent'
import { NotSentError } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import { withLocalKeys } from '@/records/server-keys'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { buildDoubtReasonSql, DOUBT_REASONS, type DoubtReason } from '@/sync/doubt-reasons'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { isGridHandedOver } from '@/sync/merge/seen-records'
import { matchesAttempt, readUnansweredAttempts, type UploadAttempt } from '@/sync/upload-attempts'
import type { RowId, UploadKind, UploadOptions, UploadRow } from '../types'

const MAX_PARALLEL_REQUESTS = 5

/** Short, because the doctor waits for the reply. */
export const REPLY_TIMEOUT_MS = 20_000

interface DoubtfulRow {
  why: DoubtReason
  row: UploadRow
  /** Set if `why` is "unanswered". */
  attempt?: UploadAttempt
  /** Whether a colleague now looks after the row's grid; undefined if unknown. */
  isHandedOver?: boolean
}

/** If both are missing, the row can be sent as it is. */
interface ServerComparison {
  /** The server's version of the record. */
  found?: StoredRecord
  /** Why the row is held back. */
  reason?: string
}

export interface ServerFinding extends ServerComparison, Pick<DoubtfulRow, 'why' | 'row'> {}

/**
 * Returns a list for each doubtful row. If its uploads weren't answered, the list has one element for each of them,
 * otherwise a single one.
 */
async function findDoubtfulRows(
  entry: BusinessTable,
  { ifUnanswered, onePerResident }: UploadKind,
  ids: readonly RowId[],
): Promise<DoubtfulRow[][]> {
  const { table } = entry
  const attempts = ifUnanswered === 'send-again' ? [] : readUnansweredAttempts(table)
  const rows = await sqlModel<UploadRow & { why: DoubtReason }>(
    `SELECT *, ${buildRevertedRowCondition(entry)} AS isTurnedBack, ${buildDoubtReasonSql(entry, onePerResident)} AS why FROM ${table} AS one
     WHERE why IS NOT NULL AND id ${IN_LIST_SQL} AND ${notDeletedCondition()}`,
    [attempts.map(({ id }) => id), ids],
  )
  return rows.map(({ why, ...row }): DoubtfulRow[] => {
    if (why === 'missed') return [{ why, row, isHandedOver: isGridHandedOver(table, toText(row.divisionId)) }]
    if (why !== 'unanswered') return [{ why, row }]
    return attempts.filter(({ id }) => id === row.id).map((attempt) => ({ why, row, attempt }))
  })
}

/** The key of a resident's archive in the server's reply. */
const ARCHIVE_KEY = 'basicInfoVO'

/** Returns the resident's latest record of a kind. `name` is the kind's key in the server's reply. */
type GetLatestRecord = (kind: RecordKindName, name: string) => StoredRecord | undefined

/** Resolves with undefined if the server refuses, as some do for unknown residents. */
async function fetchLatestRecords(certNumId: unknown): Promise<GetLatestRecord | undefined> {
  const onFailure = (message: string, reason: FailureReason) => {
    // Other failures come from a busy server or a proxy, and say nothing about the resident.
    if (reason !== 'refused') throw new Error(message)
  }
  const requestOptions = { silent: true, tell: onFailure, timeout: REPLY_TIMEOUT_MS }
  const reply = await pullSuifangData({ certNumIds: [certNumId] }, requestOptions)
  if (reply === undefined) return undefined
  const bodies = toRecords(reply).map(({ body }) => (isRecord(body) ? body : {}))
  // A reply about another resident says nothing about this one.
  const isOfOtherResident = ({ certNumId: otherIdNumber }: StoredRecord) =>
    !isBlank(otherIdNumber) && !isSameIdNumber(otherIdNumber, certNumId)
  const isMalformed = reply !== null && !Array.isArray(reply)
  if (isMalformed || bodies.some((body) => toRecords(Object.values(body)).some(isOfOtherResident)))
    throw new Error('服务器答复的不是这位居民的记录')
  return (kind, name) => {
    const record = bodies.map((body) => body[name]).find(hasAnyValue)
    return record && withLocalKeys(kind, record)
  }
}

/** Finds out why the synchronisation didn't return a record: its resident has moved, or the server has lost it. */
function compareResidentGrid(
  { row, isHandedOver }: DoubtfulRow,
  getLatestRecord: GetLatestRecord,
): ServerComparison {
  const archive = getLatestRecord('profile', ARCHIVE_KEY)
  // The resident may have another ID number after a move, and some servers hide the residents of colleagues.
  if (!archive) return { reason: DOUBT_REASONS.missed }
  if (toText(archive.divisionId) === toText(row.divisionId)) {
    // If the grid wasn't handed over, the synchronisation returned all its records. So the server has lost this one.
    if (isHandedOver === false) return {}
    return { reason: isHandedOver ? DOUBT_REASONS.missed : DOUBT_REASONS.quiet }
  }
  const { divisionId, divisionName } = archive
  const shouldHoldBack = !row.isTurnedBack || isBlank(divisionId) || isBlank(row.divisionId)
  if (shouldHoldBack) return { reason: DOUBT_REASONS.missed }
  return { found: { ...parseRecord(row.data), id: row.itemId, divisionId, divisionName } }
}

/**
 * Returns the record with the ID number and day under which the server knows it. They may have been corrected here
 * since.
 */
const getLastServerVersion = ({ row, attempt }: DoubtfulRow): StoredRecord =>
  attempt?.sent ?? parseRecord(row.serverData) ?? {}

const matchesUpload = (attempt: UploadAttempt | undefined, serverRecord: StoredRecord) =>
  !attempt || (!isBlank(serverRecord.id) && matchesAttempt(attempt, serverRecord))

function compareArchive(
  { why, row, attempt }: DoubtfulRow,
  serverRecord: StoredRecord | undefined,
): ServerComparison {
  // The resident may have moved to a colleague, whose residents some servers hide.
  if (!serverRecord) return why === 'missed' ? { reason: DOUBT_REASONS.missed } : {}
  if (!matchesUpload(attempt, serverRecord)) return { reason: DOUBT_REASONS.another, found: serverRecord }
  const [localName, serverName] = [row, serverRecord].map(({ residentName }) => normalizeName(residentName))
  if (why === 'new' && localName && serverName && localName !== serverName) {
    return {
      reason: `服务器上这个身份证号的档案是“${serverRecord.residentName}”，请核对姓名和身份证号`,
      found: serverRecord,
    }
  }
  return { found: serverRecord }
}

/** Compares a visit with the resident's latest one, which may be another visit: the server returns no earlier ones. */
function compareVisit(
  doubt: DoubtfulRow,
  latestVisit: StoredRecord | undefined,
  getLatestRecord: GetLatestRecord,
): ServerComparison {
  const { why, row, attempt } = doubt
  // A matching identifier is certain, whatever the day.
  if (latestVisit?.id && String(latestVisit.id) === toText(row.itemId)) return { found: latestVisit }
  if (why === 'renumbered') return { reason: DOUBT_REASONS.renumbered }
  if (!latestVisit)
    return why === 'missed' && !getLatestRecord('profile', ARCHIVE_KEY)
      ? { reason: DOUBT_REASONS.missed }
      : {}
  const followupDate = getLastServerVersion(doubt).followupDate ?? row.followupDate
  const [visitDay, latestDay] = [followupDate, latestVisit.followupDate].map((value) =>
    formatLocalSyncDateKey(value),
  )
  if (latestDay! < visitDay!) return {}
  if (why === 'missed') return compareResidentGrid(doubt, getLatestRecord)
  if (latestDay! > visitDay!) return { reason: DOUBT_REASONS[why] }
  return matchesUpload(attempt, latestVisit) ? { found: latestVisit } : { reason: DOUBT_REASONS.another }
}

/** Returns a finding for each doubtful row, and none for the others. */
export async function compareWithServer(
  entry: BusinessTable,
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  { onAsking }: UploadOptions,
): Promise<ServerFinding[]> {
  const latestRecordKey = typeof kind.ifUnanswered === 'object' ? kind.ifUnanswered.askFor : undefined
  function compare(doubt: DoubtfulRow, getLatestRecord: GetLatestRecord): ServerComparison {
    if (!latestRecordKey) return compareResidentGrid(doubt, getLatestRecord)
    const latestRecord = getLatestRecord(name, latestRecordKey)
    return kind.onePerResident
      ? compareArchive(doubt, latestRecord)
      : compareVisit(doubt, latestRecord, getLatestRecord)
  }
  /** One request per resident, who may have many doubtful visits. */
  const repliesByResident = new Map<string, ReturnType<typeof fetchLatestRecords>>()
  function fetchOncePerResident(certNumId: unknown) {
    // Servers store the final X of an ID number in upper case.
    const idNumber = normalizeIdNumber(certNumId)
    const reply = repliesByResident.get(idNumber) ?? fetchLatestRecords(idNumber)
    repliesByResident.set(idNumber, reply)
    return reply
  }
  /** False after the first network failure, so that the other rows don't wait for a timeout each. */
  let isServerReachable = true
  async function checkRow(doubt: DoubtfulRow): Promise<ServerComparison> {
    const { why, row } = doubt
    // Without `latestRecordKey`, only the resident's archive can be requested. It can explain why a record is missing,
    // but not why a household is.
    const canRequest = latestRecordKey || (why === 'missed' && 'certNumId' in row)
    try {
      if (canRequest && isServerReachable) {
        const getLatestRecord = await fetchOncePerResident(
          getLastServerVersion(doubt).certNumId ?? row.certNumId,
        )
        if (getLatestRecord) return compare(doubt, getLatestRecord)
        // The server refuses because it doesn't know the resident.
        if (why === 'new') return {}
      }
    } catch (error) {
      if (error instanceof NotSentError) throw error
      if (isNetworkError(error)) isServerReachable = false
    }
    return { reason: DOUBT_REASONS[why] }
  }
  const findings: ServerFinding[] = []
  const doubtfulRows = await findDoubtfulRows(entry, kind, ids)
  if (doubtfulRows.length) onAsking?.(true)
  for await (const batch of inBatches(doubtfulRows, MAX_PARALLEL_REQUESTS)) {
    const findingPromises = batch.map(async (doubts) => {
      const comparisons = await Promise.all(doubts.map(checkRow))
      const decisiveComparison =
        comparisons.find(({ found, reason }) => found && !reason) ?? comparisons.find(({ reason }) => reason)
      const { why, row } = doubts[0]!
      return { why, row, ...decisiveComparison }
    })
    findings.push(...(await Promise.all(findingPromises)))
  }
  onAsking?.(false)
  return findings
}
