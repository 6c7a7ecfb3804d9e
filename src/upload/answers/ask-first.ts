/**
 * The server replaces whole records. What it may hold otherwise than this device knows is asked for before it is sent,
 * and joined.
 */
import { pullSuifangData } from '@/api/endpoints'
import { idNumberKey, isSameIdNumber } from '@/common/id-card'
import { nameKey } from '@/common/text'
import { isBlank, isRecord, recordsOf, saysSomething, text } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import { type BusinessTable, businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { isOnlyTurnedBack, wasMissed } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { NotSentError, platform } from '@/platform'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { fromServer } from '@/records/server-names'
import { isPicture, readRecord, type StoredRecord } from '@/records/stored'
import { toServerRow } from '@/sync/download/to-rows'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { mergeAskedRecords } from '@/sync/merge/merge-rows'
import type { SyncedTable } from '@/sync/merge/types'
import {
  type Attempt,
  expectAnswers,
  isSentAs,
  settleDoubts,
  UNTIL_SYNCHRONISED,
  unansweredAttempts,
} from '@/sync/unanswered'
import { findSharing, releaseIdentifiers } from '../stores/table-rows'
import type { LatestRecord, RowId, SentRecord, StoredRow, UploadKind, UploadOptions } from '../types'

const REQUESTS_AT_ONCE = 5

/** Why a record is asked for, and why it waits where the server can't tell; without a reason it is sent. */
const DOUBTS = {
  /** It was sent, and never answered. */
  unanswered: UNTIL_SYNCHRONISED.unclear,
  /** Its ID number was corrected here, and nobody has synchronised since. */
  renumbered: UNTIL_SYNCHRONISED.renumbered,
  /** A synchronisation didn't find it. */
  missed: UNTIL_SYNCHRONISED.missed,
  /** Here it is new, but the resident may come from a colleague's village. */
  new: undefined,
} as const

interface Doubt {
  why: keyof typeof DOUBTS
  row: StoredRow
  /** What was sent. */
  attempt?: Attempt
}

/** The server's record, why the row has to wait, or nothing when it isn't there. */
interface Finding {
  found?: StoredRecord
  reason?: string
}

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
): Promise<{ row: StoredRow; doubts: Doubt[] }[]> {
  const { table, hasRevertMark } = entry
  const isRecognised = ifUnanswered === 'send-again'
  const isRenumbered = `reason = '${UNTIL_SYNCHRONISED.renumbered}'`
  const isMissed = hasRevertMark ? wasMissed : 'false'
  const isNew = onePerResident ? `(ifnull(itemId, '') = '' AND ${isOnlyOne(table)})` : 'false'
  const attempts = isRecognised ? [] : unansweredAttempts(table)
  const rows = await sqlModel<StoredRow>(
    `SELECT *, ${isOnlyTurnedBack(entry)} AS isTurnedBack, ${isMissed} AS isMissed, ${isNew} AS isNew FROM ${table} AS one
     WHERE id ${IN_LIST} AND (${isRenumbered} OR ${isMissed} OR ${isNew} OR id ${IN_LIST})
       AND ${notDeletedCondition()}`,
    [ids, attempts.map(({ id }) => id)],
  )
  const doubtsAbout = ({ isMissed, isNew, ...row }: StoredRow): Doubt[] => {
    if (!isNameless(row)) {
      if (row.reason === UNTIL_SYNCHRONISED.renumbered) return [{ why: 'renumbered', row }]
      return isMissed ? [{ why: 'missed', row }] : []
    }
    const sent = attempts.filter(({ id }) => id === row.id)
    if (sent.length) return sent.map((attempt) => ({ why: 'unanswered', row, attempt }))
    return isNew ? [{ why: 'new', row }] : []
  }
  return rows.map((row) => ({ row, doubts: doubtsAbout(row) })).filter(({ doubts }) => doubts.length)
}

/** What the server shows of a resident: of each kind of records the latest, by its name there. */
type Shown = (kind: RecordKindName, name: string) => StoredRecord | undefined

/** Nothing when the server doesn't say it clearly. */
async function askAbout(certNumId: unknown): Promise<Shown | undefined> {
  const parts = await pullSuifangData({ certNumIds: [certNumId] }, { silent: true })
  // Null is a server that has nothing of the resident.
  if (parts !== null && !Array.isArray(parts)) return undefined
  const bodies = recordsOf(parts).map(({ body }) => (isRecord(body) ? body : {}))
  // What is about another resident tells nothing about this one, nor what it leaves out.
  const isOfAnother = ({ certNumId: theirs }: StoredRecord) =>
    !isBlank(theirs) && !isSameIdNumber(theirs, certNumId)
  if (bodies.some((body) => recordsOf(Object.values(body)).some(isOfAnother))) return undefined
  return (kind, name) => {
    const received = bodies.map((body) => body[name]).find(saysSomething)
    return received && fromServer(kind, received)
  }
}

/** A visit that a synchronisation missed went along with its resident, or the server has lost it. */
function followResident({ row }: Doubt, shown: Shown): Finding {
  const archive = shown('profile', 'basicInfoVO')
  // All that the server has of this village was shown.
  if (!archive || text(archive.divisionId) === text(row.divisionId)) return {}
  const { divisionId, divisionName } = archive
  const isUnsure = !row.isTurnedBack || isBlank(divisionId) || isBlank(row.divisionId)
  if (isUnsure) return { reason: DOUBTS.missed }
  return { found: { ...readRecord(row.data), id: row.itemId, divisionId, divisionName } }
}

/** The server shows only the latest visit. Nothing when that may be this one: it is of the same day. */
function compareVisits(doubt: Doubt, day: unknown, latest: StoredRecord, shown: Shown): Finding | undefined {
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
): Promise<Finding> {
  const { why, row, attempt } = doubt
  // Under this number and day the server knows it.
  const known = attempt?.sent ?? readRecord(row.serverData) ?? {}
  const shown = await ask(known.certNumId ?? row.certNumId)
  if (!shown) return { reason: DOUBTS[why] }
  if (!latest) return followResident(doubt, shown)
  const { name, byDay } = latest
  const found = shown(kind, name)
  if (!found) return byDay && why === 'renumbered' ? { reason: DOUBTS[why] } : {}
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

/** Answers why the row has to wait all the same. */
async function join(
  entry: SyncedTable,
  kind: UploadKind,
  type: number | undefined,
  { id }: StoredRow,
  found: StoredRecord,
): Promise<string | undefined> {
  const record = toServerRow(entry.table, found, type)
  const named = [{ id, itemId: record.itemId }]
  if (kind.onePerResident) await runInTransaction((tx) => releaseIdentifiers(tx, entry.table, named))
  else if ((await findSharing(entry, type, named)).length) return UNTIL_SYNCHRONISED.another
  await mergeAskedRecords(entry, [{ record, rows: [{ id: Number(id) }] }])
}

/** Who was told already why a record waits, and still wants it sent, knows more than this device can. */
function insists(rows: readonly StoredRow[], held: Asked['held']): Promise<boolean> {
  const names = new Map<string, Set<string>>()
  for (const row of rows) {
    const reason = held.get(row.id)!
    names.set(reason, (names.get(reason) ?? new Set()).add(text(row.residentName || row.headResidentName)))
  }
  const content = [
    ...[...names].map(([reason, whose]) => `${[...whose].join('、')}：${reason}。`),
    '仍要上传的话，服务器上可能出现重复的记录，或丢失同事的更正。',
  ].join('\n')
  return platform.feedback.ask({
    title: '提示',
    content,
    confirm: '仍要上传',
    cancel: '暂不上传',
    destroys: true,
  })
}

export interface Asked {
  /** Why some rows have to wait. */
  held: Map<RowId, string>
  /** How many new records the server had already. */
  known: number
  /** Rows that go although nothing in them is new. */
  meant: Set<RowId>
}

/** Lays what the server has over the rows that may stand there otherwise than this device knows. */
export async function askFirst(
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  { silent }: UploadOptions,
): Promise<Asked> {
  const { ifUnanswered } = kind
  const { table, type }: RecordKind = recordKinds[name]
  // Who asks for one record alone means it.
  const asked: Asked = { held: new Map(), known: 0, meant: new Set(ids.length === 1 ? ids : []) }
  const entry = table && businessTables[table]
  if (!entry?.keepsServerData) return asked

  const doubtful = await findDoubts(entry, kind, ids)
  /** What an upload of rows that wait would replace. */
  const replaced = new Map<RowId, StoredRecord>()
  const latest = typeof ifUnanswered === 'object' ? ifUnanswered : undefined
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
  async function look(doubt: Doubt): Promise<Finding> {
    // Nobody can ask for a household, nor whether a visit of this kind arrived.
    const canAsk = latest || (doubt.why === 'missed' && 'certNumId' in doubt.row)
    try {
      if (canAsk && getsThrough) return await lookFor(name, latest, doubt, ask)
    } catch (error) {
      if (error instanceof NotSentError) throw error
      getsThrough = false
    }
    return { reason: DOUBTS[doubt.why] ?? UNTIL_SYNCHRONISED.unasked }
  }
  for await (const batch of inBatches(doubtful, REQUESTS_AT_ONCE)) {
    const findings = await Promise.all(batch.map(({ doubts }) => Promise.all(doubts.map(look))))
    for (const [i, { row, doubts }] of batch.entries()) {
      const sure = findings[i]!.find(({ found, reason }) => found && !reason)
      const { found, reason } = sure ?? findings[i]!.find((one) => one.reason) ?? {}
      const whyHeld = reason ?? (found && (await join(entry, kind, type, row, found)))
      if (whyHeld) asked.held.set(row.id, whyHeld)
      else if (found) {
        if (doubts[0]!.why === 'new') asked.known++
        // It only seemed to wait, unless it did without a change: a household gets its number with such an archive.
        if (row.data === row.serverData) asked.meant.add(row.id)
        else if (row.uploadStatus !== '已上传') asked.meant.delete(row.id)
      }
      if (reason && found) replaced.set(row.id, found)
    }
  }

  // What a synchronisation missed, the doctor has read after that.
  const isTold = ({ row, doubts: [doubt] }: (typeof doubtful)[number]) =>
    asked.held.get(row.id) === row.reason || (doubt!.why === 'missed' && !latest)
  const told = doubtful.flatMap((one) => (asked.held.has(one.row.id) && isTold(one) ? one.row : []))
  if (told.length && !silent && (await insists(told, asked.held)))
    for (const row of told) {
      asked.held.delete(row.id)
      const found = replaced.get(row.id)
      if (found) await join(entry, kind, type, row, found)
    }
  const settled = doubtful.flatMap(({ row: { id } }) => (asked.held.has(id) ? [] : Number(id)))
  await settleDoubts(entry.table, settled)
  return asked
}

/** They are in doubt until the server has answered. Answers how to forget that they were sent. */
export async function rememberAttempts(
  name: RecordKindName,
  { fields = [] }: UploadKind,
  records: readonly SentRecord[],
): Promise<() => Promise<void>> {
  const { table }: RecordKind = recordKinds[name]
  if (!table || !businessTables[table].keepsServerData) return async () => {}
  const server = text(platform.storage.get('sysWebUrl'))
  const attempts = records.map(({ id, row: { certNumId, followupDate, divisionId }, form }): Attempt => {
    const sent = Object.entries({ certNumId, followupDate, ...form }).filter(([, value]) => !isPicture(value))
    return {
      ...{ id: Number(id), kind: name, fields, sent: Object.fromEntries(sent) },
      ...{ server, divisionId: text(divisionId) },
    }
  })
  return expectAnswers(table, attempts)
}
