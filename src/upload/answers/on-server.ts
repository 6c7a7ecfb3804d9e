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
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { isOnlyTurnedBack, wasMissed } from '@/database/unsent'
import { NotSentError } from '@/platform'
import type { RecordKindName } from '@/records/kinds'
import { fromServer } from '@/records/server-names'
import { readRecord, type StoredRecord } from '@/records/stored'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { isHandedOver } from '@/sync/merge/seen'
import { type Attempt, isSentAs, UNTIL_SYNCHRONISED, unansweredAttempts } from '@/sync/unanswered'
import type { LatestRecord, RowId, StoredRow, UploadKind, UploadOptions } from '../types'

const REQUESTS_AT_ONCE = 5

/** The doctor waits for it. */
export const ANSWER_TIMEOUT_MS = 20_000

/** Why a record is asked for, and why it waits where the server can't tell; without a reason it is sent. */
const DOUBTS = {
  /** It was sent, and never answered. */
  unanswered: UNTIL_SYNCHRONISED.unclear,
  /** Its ID number was corrected here, and nobody has synchronised since. */
  renumbered: UNTIL_SYNCHRONISED.renumbered,
  /** A synchronisation didn't find it. */
  missed: UNTIL_SYNCHRONISED.missed,
  /** It goes up again for the number of its household, and a colleague may have corrected it. */
  unnumbered: UNTIL_SYNCHRONISED.unnumbered,
  /** Here it is new, but the resident may come from a colleague's village. */
  new: undefined,
} as const

interface Doubt {
  why: keyof typeof DOUBTS
  row: StoredRow
  /** What was sent. */
  attempt?: Attempt
  /** Nothing of its village comes to this device any more. */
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

const isNameless = ({ itemId, data }: StoredRow) => isBlank(itemId) && isBlank(readRecord(data)?.id)

/** Of a resident's second record, which the doctor wanted, the server knows nothing. */
const isOnlyOne = (table: string) => `NOT EXISTS (
  SELECT 1 FROM ${table} AS other
  WHERE ${ofResident('one.certNumId', 'other.certNumId')} AND other.id != one.id
    AND ifnull(other.itemId, '') != '' AND ${notDeletedCondition('other')}
)`

/** Of each row, why the server may hold it otherwise. One that was sent several times is looked for as each of them. */
async function findDoubts(
  entry: BusinessTable,
  { ifUnanswered, onePerResident }: UploadKind,
  ids: readonly RowId[],
): Promise<Doubt[][]> {
  const { table } = entry
  const isRecognised = ifUnanswered === 'send-again'
  const isToldByReason = `reason IN ('${DOUBTS.renumbered}', '${DOUBTS.unnumbered}')`
  const isMissed = wasMissed(entry)
  const isNew = onePerResident ? `(ifnull(itemId, '') = '' AND ${isOnlyOne(table)})` : 'false'
  const attempts = isRecognised ? [] : unansweredAttempts(table)
  const rows = await sqlModel<StoredRow>(
    `SELECT *, ${isOnlyTurnedBack(entry)} AS isTurnedBack, ${isMissed} AS isMissed, ${isNew} AS isNew FROM ${table} AS one
     WHERE id ${IN_LIST} AND (${isToldByReason} OR ${isMissed} OR ${isNew} OR id ${IN_LIST})
       AND ${notDeletedCondition()}`,
    [ids, attempts.map(({ id }) => id)],
  )
  const doubtsAbout = ({ isMissed, isNew, ...row }: StoredRow): Doubt[] => {
    if (!isNameless(row)) {
      if (row.reason === DOUBTS.renumbered) return [{ why: 'renumbered', row }]
      if (isMissed) return [{ why: 'missed', row, isHandedOver: isHandedOver(table, text(row.divisionId)) }]
      return row.reason === DOUBTS.unnumbered ? [{ why: 'unnumbered', row }] : []
    }
    const sent = attempts.filter(({ id }) => id === row.id)
    if (sent.length) return sent.map((attempt) => ({ why: 'unanswered', row, attempt }))
    return isNew ? [{ why: 'new', row }] : []
  }
  return rows.map(doubtsAbout).filter((doubts) => doubts.length)
}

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
  const archive = shown('profile', 'basicInfoVO')
  // Whoever has moved may have got another number there, and not every server shows a colleague's residents.
  if (!archive) return { reason: DOUBTS.missed }
  // All that the server has of this village was shown, unless it was handed over.
  if (text(archive.divisionId) === text(row.divisionId)) return isHandedOver ? { reason: DOUBTS.missed } : {}
  const { divisionId, divisionName } = archive
  const isUnsure = !row.isTurnedBack || isBlank(divisionId) || isBlank(row.divisionId)
  if (isUnsure) return { reason: DOUBTS.missed }
  return { found: { ...readRecord(row.data), id: row.itemId, divisionId, divisionName } }
}

/** The server shows only the latest visit. Nothing when that may be this one: it is of the same day. */
function compareVisits(doubt: Doubt, day: unknown, latest: StoredRecord, shown: Shown): Answer | undefined {
  const { why, row } = doubt
  // No day tells more than the identifier.
  if (latest.id && String(latest.id) === text(row.itemId)) return { found: latest }
  if (why === 'renumbered') return { reason: DOUBTS[why] }
  const [own, theirs] = [day, latest.followupDate].map((value) => formatLocalSyncDateKey(value))
  if (theirs! < own!) return {}
  if (why === 'missed') return followResident(doubt, shown)
  return theirs! > own! ? { reason: DOUBTS[why] } : undefined
}

async function lookFor(
  kind: RecordKindName,
  latest: LatestRecord | undefined,
  doubt: Doubt,
  ask: typeof askAbout,
): Promise<Answer> {
  const { why, row, attempt } = doubt
  // Under this number and day the server knows it.
  const known = attempt?.sent ?? readRecord(row.serverData) ?? {}
  const shown = await ask(known.certNumId ?? row.certNumId)
  if (!shown) return { reason: DOUBTS[why] }
  if (!latest) return followResident(doubt, shown)
  const { name, byDay } = latest
  const found = shown(kind, name)
  if (!found) {
    const isUnsure = why === 'renumbered' ? byDay : why === 'missed' && !shown('profile', 'basicInfoVO')
    return isUnsure ? { reason: DOUBTS[why] } : {}
  }
  const visit = byDay && compareVisits(doubt, known.followupDate ?? row.followupDate, found, shown)
  if (visit) return visit
  if (attempt && (!found.id || !isSentAs(attempt, found)))
    return { reason: UNTIL_SYNCHRONISED.another, ...(!byDay && { found }) }
  const [own, theirs] = [row, found].map(({ residentName }) => nameKey(residentName))
  if (why === 'new' && own && theirs && own !== theirs) {
    return { reason: `服务器上这个身份证号的档案是“${found.residentName}”，请核对姓名和身份证号`, found }
  }
  return { found }
}

/** Answers nothing about records that stand there as they are known here, as far as anybody can tell. */
export async function findOnServer(
  entry: BusinessTable,
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  { onAsking }: UploadOptions,
): Promise<Finding[]> {
  const latest = typeof kind.ifUnanswered === 'object' ? kind.ifUnanswered : undefined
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
    // Nobody can ask for a household, nor whether a visit of this kind arrived.
    const canAsk = latest || (doubt.why === 'missed' && 'certNumId' in doubt.row)
    try {
      if (canAsk && getsThrough) return await lookFor(name, latest, doubt, ask)
    } catch (error) {
      if (error instanceof NotSentError) throw error
      if (isNetworkError(error)) getsThrough = false
    }
    return { reason: DOUBTS[doubt.why] ?? UNTIL_SYNCHRONISED.unasked }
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
