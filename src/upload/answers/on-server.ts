/** What the server holds of the records that may stand there otherwise than this device knows. */
import { pullSuifangData } from '@/api/endpoints'
import type { FailureReason } from '@/api/request'
import { isNetworkError } from '@/common/errors'
import { isSameIdNumber, normalizeIdNumber } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { hasAnyValue, isBlank, isRecord, toRecords, toText } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import type { BusinessTable } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildRevertedRowCondition } from '@/database/unsent'
import { NotSentError } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import { withLocalKeys } from '@/records/server-names'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { buildDoubtReasonSql, DOUBT_REASONS, type DoubtReason } from '@/sync/doubts'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { isHandedOver } from '@/sync/merge/seen'
import { matchesAttempt, readUnansweredAttempts, type UploadAttempt } from '@/sync/unanswered'
import type { RowId, UploadKind, UploadOptions, UploadRow } from '../types'

const REQUESTS_AT_ONCE = 5

/** The doctor waits for it. */
export const ANSWER_TIMEOUT_MS = 20_000

interface Doubt {
  why: DoubtReason
  row: UploadRow
  /** What was sent. */
  attempt?: UploadAttempt
  /** Whether a colleague looks after its village by now; nothing while nobody can tell. */
  isHandedOver?: boolean
}

/** Neither a record nor a reason when the server has none. */
interface Answer {
  /** The server's record. */
  found?: StoredRecord
  /** Why the row has to wait. */
  reason?: string
}

export interface ServerFinding extends Answer, Pick<Doubt, 'why' | 'row'> {}

/** Of each row, why the server may hold it otherwise. One that was sent several times is looked for as each of them. */
async function findDoubts(
  entry: BusinessTable,
  { ifUnanswered, onePerResident }: UploadKind,
  ids: readonly RowId[],
): Promise<Doubt[][]> {
  const { table } = entry
  const attempts = ifUnanswered === 'send-again' ? [] : readUnansweredAttempts(table)
  const rows = await sqlModel<UploadRow & { why: DoubtReason }>(
    `SELECT *, ${buildRevertedRowCondition(entry)} AS isTurnedBack, ${buildDoubtReasonSql(entry, onePerResident)} AS why FROM ${table} AS one
     WHERE why IS NOT NULL AND id ${IN_LIST} AND ${notDeletedCondition()}`,
    [attempts.map(({ id }) => id), ids],
  )
  return rows.map(({ why, ...row }): Doubt[] => {
    if (why === 'missed') return [{ why, row, isHandedOver: isHandedOver(table, toText(row.divisionId)) }]
    if (why !== 'unanswered') return [{ why, row }]
    return attempts.filter(({ id }) => id === row.id).map((attempt) => ({ why, row, attempt }))
  })
}

/** The archive's name there. */
const ARCHIVE = 'basicInfoVO'

/** What the server shows of a resident: of each kind of records the latest, by its name there. */
type Shown = (kind: RecordKindName, name: string) => StoredRecord | undefined

/** Nothing when the server says no: some have no other word for a resident they don't know. */
async function askAbout(certNumId: unknown): Promise<Shown | undefined> {
  const tell = (why: string, failure: FailureReason) => {
    // Anything else comes from a server that is down or too busy, or from what stands in front of it.
    if (failure !== 'refused') throw new Error(why)
  }
  const options = { silent: true, tell, timeout: ANSWER_TIMEOUT_MS }
  const parts = await pullSuifangData({ certNumIds: [certNumId] }, options)
  if (parts === undefined) return undefined
  const bodies = toRecords(parts).map(({ body }) => (isRecord(body) ? body : {}))
  // What is about another resident tells nothing about this one, nor what it leaves out.
  const isOfAnother = ({ certNumId: theirs }: StoredRecord) =>
    !isBlank(theirs) && !isSameIdNumber(theirs, certNumId)
  const isUnclear = parts !== null && !Array.isArray(parts)
  if (isUnclear || bodies.some((body) => toRecords(Object.values(body)).some(isOfAnother)))
    throw new Error('服务器答复的不是这位居民的记录')
  return (kind, name) => {
    const received = bodies.map((body) => body[name]).find(hasAnyValue)
    return received && withLocalKeys(kind, received)
  }
}

/** A visit that a synchronisation missed went along with its resident, or the server has lost it. */
function followResident({ row, isHandedOver }: Doubt, shown: Shown): Answer {
  const archive = shown('profile', ARCHIVE)
  // Whoever has moved may have got another number there, and not every server shows a colleague's residents.
  if (!archive) return { reason: DOUBT_REASONS.missed }
  if (toText(archive.divisionId) === toText(row.divisionId)) {
    // All that the server has of this village was shown, unless it was handed over.
    if (isHandedOver === false) return {}
    return { reason: isHandedOver ? DOUBT_REASONS.missed : DOUBT_REASONS.quiet }
  }
  const { divisionId, divisionName } = archive
  const isUnsure = !row.isTurnedBack || isBlank(divisionId) || isBlank(row.divisionId)
  if (isUnsure) return { reason: DOUBT_REASONS.missed }
  return { found: { ...parseRecord(row.data), id: row.itemId, divisionId, divisionName } }
}

/** Under this number and day the server knows it. */
const knownThere = ({ row, attempt }: Doubt): StoredRecord =>
  attempt?.sent ?? parseRecord(row.serverData) ?? {}

const isWhatArrived = (attempt: UploadAttempt | undefined, found: StoredRecord) =>
  !attempt || (!isBlank(found.id) && matchesAttempt(attempt, found))

function compareArchive({ why, row, attempt }: Doubt, found: StoredRecord | undefined): Answer {
  // Whoever was missed may have moved to a colleague, whose residents not every server shows.
  if (!found) return why === 'missed' ? { reason: DOUBT_REASONS.missed } : {}
  if (!isWhatArrived(attempt, found)) return { reason: DOUBT_REASONS.another, found }
  const [own, theirs] = [row, found].map(({ residentName }) => normalizeName(residentName))
  if (why === 'new' && own && theirs && own !== theirs) {
    return { reason: `服务器上这个身份证号的档案是“${found.residentName}”，请核对姓名和身份证号`, found }
  }
  return { found }
}

/** The server shows only the latest visit, which may be another one. */
function compareVisit(doubt: Doubt, latest: StoredRecord | undefined, shown: Shown): Answer {
  const { why, row, attempt } = doubt
  // No day tells more than the identifier.
  if (latest?.id && String(latest.id) === toText(row.itemId)) return { found: latest }
  if (why === 'renumbered') return { reason: DOUBT_REASONS.renumbered }
  if (!latest) return why === 'missed' && !shown('profile', ARCHIVE) ? { reason: DOUBT_REASONS.missed } : {}
  const day = knownThere(doubt).followupDate ?? row.followupDate
  const [own, theirs] = [day, latest.followupDate].map((value) => formatLocalSyncDateKey(value))
  if (theirs! < own!) return {}
  if (why === 'missed') return followResident(doubt, shown)
  if (theirs! > own!) return { reason: DOUBT_REASONS[why] }
  return isWhatArrived(attempt, latest) ? { found: latest } : { reason: DOUBT_REASONS.another }
}

/** Answers nothing about records that stand there as they are known here, as far as anybody can tell. */
export async function findOnServer(
  entry: BusinessTable,
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  { onAsking }: UploadOptions,
): Promise<ServerFinding[]> {
  const askFor = typeof kind.ifUnanswered === 'object' ? kind.ifUnanswered.askFor : undefined
  function compare(doubt: Doubt, shown: Shown): Answer {
    if (!askFor) return followResident(doubt, shown)
    const found = shown(name, askFor)
    return kind.onePerResident ? compareArchive(doubt, found) : compareVisit(doubt, found, shown)
  }
  /** Who has moved has left many visits. */
  const answers = new Map<string, ReturnType<typeof askAbout>>()
  function ask(certNumId: unknown) {
    // Servers know the letter at the end as a capital.
    const number = normalizeIdNumber(certNumId)
    const answer = answers.get(number) ?? askAbout(number)
    answers.set(number, answer)
    return answer
  }
  /** Not every network lets the question through, and nobody waits for each of many records until it is given up. */
  let getsThrough = true
  async function look(doubt: Doubt): Promise<Answer> {
    const { why, row } = doubt
    // Nobody can ask for a household, nor whether a visit of this kind arrived.
    const canAsk = askFor || (why === 'missed' && 'certNumId' in row)
    try {
      if (canAsk && getsThrough) {
        const shown = await ask(knownThere(doubt).certNumId ?? row.certNumId)
        if (shown) return compare(doubt, shown)
        // Of residents whom the server doesn't know, some say only no.
        if (why === 'new') return {}
      }
    } catch (error) {
      if (error instanceof NotSentError) throw error
      if (isNetworkError(error)) getsThrough = false
    }
    return { reason: DOUBT_REASONS[why] }
  }
  const findings: ServerFinding[] = []
  const doubtful = await findDoubts(entry, kind, ids)
  if (doubtful.length) onAsking?.(true)
  for await (const batch of inBatches(doubtful, REQUESTS_AT_ONCE)) {
    const found = batch.map(async (doubts) => {
      const all = await Promise.all(doubts.map(look))
      const sure = all.find(({ found, reason }) => found && !reason) ?? all.find(({ reason }) => reason)
      const { why, row } = doubts[0]!
      return { why, row, ...sure }
    })
    findings.push(...(await Promise.all(found)))
  }
  onAsking?.(false)
  return findings
}
