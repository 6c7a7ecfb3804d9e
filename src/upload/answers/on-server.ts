/** What the server holds of the records that may stand there otherwise than this device knows. */
import { pullSuifangData } from '@/api/endpoints'
import type { Failure } from '@/api/request'
import { isNetworkError } from '@/common/errors'
import { idNumberKey, isSameIdNumber } from '@/common/id-card'
import { nameKey } from '@/common/text'
import { isBlank, isRecord, recordsOf, saysSomething, text } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import type { BusinessTable } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { isOnlyTurnedBack } from '@/database/unsent'
import { NotSentError } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import { fromServer } from '@/records/server-names'
import { readRecord, type StoredRecord } from '@/records/stored'
import { DOUBTS, type Why, whyInDoubt } from '@/sync/doubts'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { isHandedOver } from '@/sync/merge/seen'
import { type Attempt, isSentAs, unansweredAttempts } from '@/sync/unanswered'
import type { RowId, StoredRow, UploadKind, UploadOptions } from '../types'

const REQUESTS_AT_ONCE = 5

/** The doctor waits for it. */
export const ANSWER_TIMEOUT_MS = 20_000

interface Doubt {
  why: Why
  row: StoredRow
  /** What was sent. */
  attempt?: Attempt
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

export interface Finding extends Answer, Pick<Doubt, 'why' | 'row'> {}

/** Of each row, why the server may hold it otherwise. One that was sent several times is looked for as each of them. */
async function findDoubts(
  entry: BusinessTable,
  { ifUnanswered, onePerResident }: UploadKind,
  ids: readonly RowId[],
): Promise<Doubt[][]> {
  const { table } = entry
  const attempts = ifUnanswered === 'send-again' ? [] : unansweredAttempts(table)
  const rows = await sqlModel<StoredRow & { why: Why }>(
    `SELECT *, ${isOnlyTurnedBack(entry)} AS isTurnedBack, ${whyInDoubt(entry, onePerResident)} AS why FROM ${table} AS one
     WHERE why IS NOT NULL AND id ${IN_LIST} AND ${notDeletedCondition()}`,
    [attempts.map(({ id }) => id), ids],
  )
  return rows.map(({ why, ...row }): Doubt[] => {
    if (why === 'missed') return [{ why, row, isHandedOver: isHandedOver(table, text(row.divisionId)) }]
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
  const tell = (why: string, failure: Failure) => {
    // Anything else comes from a server that is down or too busy, or from what stands in front of it.
    if (failure !== 'refused') throw new Error(why)
  }
  const options = { silent: true, tell, timeout: ANSWER_TIMEOUT_MS }
  const parts = await pullSuifangData({ certNumIds: [certNumId] }, options)
  if (parts === undefined) return undefined
  const bodies = recordsOf(parts).map(({ body }) => (isRecord(body) ? body : {}))
  // What is about another resident tells nothing about this one, nor what it leaves out.
  const isOfAnother = ({ certNumId: theirs }: StoredRecord) =>
    !isBlank(theirs) && !isSameIdNumber(theirs, certNumId)
  const isUnclear = parts !== null && !Array.isArray(parts)
  if (isUnclear || bodies.some((body) => recordsOf(Object.values(body)).some(isOfAnother)))
    throw new Error('服务器答复的不是这位居民的记录')
  return (kind, name) => {
    const received = bodies.map((body) => body[name]).find(saysSomething)
    return received && fromServer(kind, received)
  }
}

/** A visit that a synchronisation missed went along with its resident, or the server has lost it. */
function followResident({ row, isHandedOver }: Doubt, shown: Shown): Answer {
  const archive = shown('profile', ARCHIVE)
  // Whoever has moved may have got another number there, and not every server shows a colleague's residents.
  if (!archive) return { reason: DOUBTS.missed }
  if (text(archive.divisionId) === text(row.divisionId)) {
    // All that the server has of this village was shown, unless it was handed over.
    if (isHandedOver === false) return {}
    return { reason: isHandedOver ? DOUBTS.missed : DOUBTS.quiet }
  }
  const { divisionId, divisionName } = archive
  const isUnsure = !row.isTurnedBack || isBlank(divisionId) || isBlank(row.divisionId)
  if (isUnsure) return { reason: DOUBTS.missed }
  return { found: { ...readRecord(row.data), id: row.itemId, divisionId, divisionName } }
}

/** Under this number and day the server knows it. */
const knownThere = ({ row, attempt }: Doubt): StoredRecord =>
  attempt?.sent ?? readRecord(row.serverData) ?? {}

const isWhatArrived = (attempt: Attempt | undefined, found: StoredRecord) =>
  !attempt || (!isBlank(found.id) && isSentAs(attempt, found))

function compareArchive({ why, row, attempt }: Doubt, found: StoredRecord | undefined): Answer {
  // Whoever was missed may have moved to a colleague, whose residents not every server shows.
  if (!found) return why === 'missed' ? { reason: DOUBTS.missed } : {}
  if (!isWhatArrived(attempt, found)) return { reason: DOUBTS.another, found }
  const [own, theirs] = [row, found].map(({ residentName }) => nameKey(residentName))
  if (why === 'new' && own && theirs && own !== theirs) {
    return { reason: `服务器上这个身份证号的档案是“${found.residentName}”，请核对姓名和身份证号`, found }
  }
  return { found }
}

/** The server shows only the latest visit, which may be another one. */
function compareVisit(doubt: Doubt, latest: StoredRecord | undefined, shown: Shown): Answer {
  const { why, row, attempt } = doubt
  // No day tells more than the identifier.
  if (latest?.id && String(latest.id) === text(row.itemId)) return { found: latest }
  if (why === 'renumbered') return { reason: DOUBTS.renumbered }
  if (!latest) return why === 'missed' && !shown('profile', ARCHIVE) ? { reason: DOUBTS.missed } : {}
  const day = knownThere(doubt).followupDate ?? row.followupDate
  const [own, theirs] = [day, latest.followupDate].map((value) => formatLocalSyncDateKey(value))
  if (theirs! < own!) return {}
  if (why === 'missed') return followResident(doubt, shown)
  if (theirs! > own!) return { reason: DOUBTS[why] }
  return isWhatArrived(attempt, latest) ? { found: latest } : { reason: DOUBTS.another }
}

/** Answers nothing about records that stand there as they are known here, as far as anybody can tell. */
export async function findOnServer(
  entry: BusinessTable,
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  { onAsking }: UploadOptions,
): Promise<Finding[]> {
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
    const number = idNumberKey(certNumId)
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
    return { reason: DOUBTS[why] }
  }
  const findings: Finding[] = []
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
