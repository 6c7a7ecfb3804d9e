/** Finds the stored rows that downloaded records belong to. */
import { idNumberKey } from '@/common/id-card'
import { isBlank, recordsOf } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { anyCase } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateUnjournaled } from '@/database/unjournaled'
import { isAwaited, isOnlyTurnedBack, isUnsent } from '@/database/unsent'
import { byWorth } from '@/database/upkeep/duplicates'
import { asNew } from '@/records/join'
import { readRecord } from '@/records/stored'
import { toColumns } from '../download/to-rows'
import { type Attempt, isSentAs } from '../unanswered'
import { sameVal } from './compare'
import { findUnchanged } from './digest'
import { isOfAnother, keysOf, linkKeyOf, occasionOf } from './keys'
import type { IsGone } from './seen'
import type { LocalRow, ServerRow, StoredRow, SyncedTable } from './types'

interface Match {
  row?: StoredRow
  /** Nobody knows yet whether a row that is like the record belongs to another one. */
  isOpen?: boolean
}

type Find = (record: ServerRow) => Match

/** With the columns that the records have, the least worth first. */
export const readRows = (
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  condition: string,
  values: unknown[],
): Promise<StoredRow[]> =>
  tx.sqlModel<StoredRow>(
    `SELECT ${[...new Set(['id', 'reason', 'serverData', ...Object.keys(records[0]!)])].join()},
       ${isOnlyTurnedBack(entry)} AS isTurnedBack, ${isUnsent(entry)} AND NOT ${isOnlyTurnedBack(entry)} AS isChanged
     FROM ${entry.table} WHERE (${condition}) AND ${notDeletedCondition()}
     ORDER BY ${byWorth(entry).join()}`,
    values,
  )

/** Of several rows with the same key the one counts that the clean-up would keep. */
async function findKnownRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isGone: IsGone,
): Promise<Find> {
  const unchanged = await findUnchanged(tx, entry, records)
  const news = records.filter((record) => !unchanged.has(record))
  const wanted: Record<string, unknown[]> = {}
  for (const record of news) {
    for (const { column } of keysOf(entry, record)) {
      wanted[column] ??= []
      wanted[column].push(...anyCase(record[column]))
    }
  }
  const condition = Object.keys(wanted)
    .map((column) => `${column} ${IN_LIST}`)
    .join(' OR ')
  const found = news.length ? await readRows(tx, entry, news, condition, Object.values(wanted)) : []
  const rows = new Map<string, StoredRow[]>()
  for (const row of found) {
    for (const { key } of keysOf(entry, row)) rows.set(key, [...(rows.get(key) ?? []), row])
  }
  return (record) => {
    const same = unchanged.get(record)
    if (same) return { row: same }
    const [surest, ...others] = keysOf(entry, record).map(({ key }) => rows.get(key) ?? [])
    const known = surest?.at(-1)
    if (known) return { row: known }
    // These have another identifier, or none.
    const alike = others.flat()
    const row = alike.findLast((one) => isBlank(one.itemId) || isGone(one))
    return { row, isOpen: !row && alike.some((one) => isGone(one) === undefined) }
  }
}

/**
 * Gives rows without a server identifier that of the record that they are, and answers how many those were: the
 * answer to their upload was lost, an earlier version didn't keep it, or the same visit was entered elsewhere too.
 * Where two stored rows would fit, neither is taken.
 */
async function linkRows(tx: Tx, entry: SyncedTable, records: readonly ServerRow[]): Promise<number> {
  const { linkKey, table } = entry
  const owner = linkKey?.columns[0]
  if (!owner) return 0
  // Few rows lack an identifier, and reading every visit of these residents would take longer than storing them.
  const loose = await tx.sqlModel(`SELECT ${owner} FROM ${table} WHERE itemId IS NULL OR itemId = ''`)
  const owners = new Set(loose.map((row) => String(row[owner]).toUpperCase()))
  const linkable = records.filter(
    (record) => record.itemId && owners.has(String(record[owner]).toUpperCase()) && linkKeyOf(entry, record),
  )
  if (!linkable.length) return 0

  const columns = ['id', 'itemId', ...linkKey.columns, ...(linkKey.day ? [linkKey.day] : [])]
  const found = await tx.sqlModel<LocalRow>(
    `SELECT ${columns.join()} FROM ${table} WHERE ${owner} ${IN_LIST} AND ${notDeletedCondition()}`,
    [linkable.flatMap((record) => anyCase(record[owner]))],
  )
  const fitting = new Map<string | undefined, LocalRow[]>()
  for (const row of found) {
    const key = linkKeyOf(entry, row)
    fitting.set(key, [...(fitting.get(key) ?? []), row])
  }
  const linked = linkable.flatMap((record) => {
    const [row, another] = fitting.get(linkKeyOf(entry, record)) ?? []
    if (!row || another || !isBlank(row.itemId)) return []
    // Another record of that day is another visit.
    row.itemId = record.itemId
    return [{ id: row.id, itemId: record.itemId }]
  })
  return updateUnjournaled(table, linked, tx)
}

/** By the row's own id. Answers how many there were. */
const identifyRows = (tx: Tx, table: SyncedTable['table'], linked: ReadonlyMap<number, unknown>) =>
  updateUnjournaled(
    table,
    [...linked].map(([id, itemId]) => ({ id, itemId })),
    tx,
  )

const numbersIn = (household: unknown): string[] =>
  recordsOf(readRecord(household)?.familyMemberList).map(({ certNumId }) => idNumberKey(certNumId))

/**
 * The server opens a household for the head of a new archive. Until this device hears of it, the household may have got
 * another head here, and the people whom the server knows are members of it.
 */
async function linkHouseholds(
  tx: Tx,
  { table }: SyncedTable,
  records: readonly ServerRow[],
): Promise<number> {
  const loose = await tx.sqlModel<{ id: number; data: string }>(
    `SELECT id, data FROM ${table} WHERE (itemId IS NULL OR itemId = '') AND ${notDeletedCondition()}`,
  )
  const households = loose.map(({ id, data }) => ({ id, people: numbersIn(data) }))
  const linked = new Map<number, unknown>()
  for (const { headCertNum, data, itemId } of records) {
    const head = idNumberKey(headCertNum)
    const [home, another] = households.filter(({ people }) => head && people.includes(head))
    if (!home || another || linked.has(home.id)) continue
    if (numbersIn(data).every((number) => home.people.includes(number))) linked.set(home.id, itemId)
  }
  return identifyRows(tx, table, linked)
}

/**
 * A record whose upload wasn't answered is known by what was sent, whatever its day or person are by now. Former versions
 * also sent first visits that are only due: what arrived is a visit, and takes their place.
 */
async function linkSentRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  attempts: readonly Attempt[],
): Promise<number> {
  if (!attempts.length) return 0
  const { table } = entry
  const nameless = await tx.sqlModel<LocalRow>(
    `SELECT * FROM ${table}
     WHERE id ${IN_LIST} AND ifnull(itemId, '') = '' AND NOT ${isAwaited(entry)} AND ${notDeletedCondition()}`,
    [attempts.map(({ id }) => id)],
  )
  const waiting = attempts.flatMap((attempt) => {
    const row = nameless.find(({ id }) => id === attempt.id)
    return row ? { attempt, occasion: occasionOf(entry, { ...row, ...toColumns(table, attempt.sent) }) } : []
  })
  const linked = new Map<number, unknown>()
  for (const record of records) {
    if (isBlank(record.itemId)) continue
    const own = occasionOf(entry, record)
    const form = readRecord(record.data) ?? {}
    const found = waiting.find(
      ({ attempt, occasion }) => occasion === own && !linked.has(attempt.id) && isSentAs(attempt, form),
    )
    if (found) linked.set(found.attempt.id, record.itemId)
  }
  return identifyRows(tx, table, linked)
}

/**
 * What was entered for one resident never becomes another's. When the server has by now another's record under the
 * identifier of a row with changes, the row goes on without it. Answers how many did.
 */
function partFromOthers(
  tx: Tx,
  { table }: SyncedTable,
  records: readonly ServerRow[],
  find: Find,
): Promise<number> {
  const parted = records.flatMap((record) => {
    const { row } = find(record)
    if (!row?.isChanged || !isOfAnother(row, record)) return []
    const [form, known] = [readRecord(row.data), readRecord(row.serverData)]
    // Else it was corrected here.
    const wasGivenAway = known && isOfAnother(toColumns(table, known), record)
    if (!form || !wasGivenAway) return []
    const data = JSON.stringify(asNew(form))
    return { id: row.id, itemId: null, uploadStatus: '未上传', data, serverData: null }
  })
  return updateUnjournaled(table, parted, tx)
}

/** Also answers how many rows it has tied to their records. */
export async function findRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  attempts: readonly Attempt[],
  isGone: IsGone,
): Promise<{ find: Find; linked: number }> {
  const look = () => findKnownRows(tx, entry, records, isGone)
  let find = await look()
  if (await partFromOthers(tx, entry, records, find)) find = await look()
  const isNamed = (record: ServerRow) => sameVal(find(record).row?.itemId, record.itemId)
  const sent = await linkSentRows(
    tx,
    entry,
    records.filter((record) => !isNamed(record)),
    attempts,
  )
  if (sent) find = await look()
  const unknown = records.filter((record) => !find(record).row)
  const link = entry.headKey ? linkHouseholds : linkRows
  const alike = unknown.length ? await link(tx, entry, unknown) : 0
  return { find: alike ? await look() : find, linked: sent + alike }
}
