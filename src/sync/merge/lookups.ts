/** Finds the stored rows that downloaded records belong to. */
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank, toRecords } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { getCaseVariants } from '@/database/business-tables'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { updateRowsWithoutJournal } from '@/database/unjournaled'
import { buildDueVisitCondition, buildRevertedRowCondition, buildUnsentCondition } from '@/database/unsent'
import { buildDuplicateRanking } from '@/database/upkeep/duplicates'
import { omitServerKeys } from '@/records/join'
import { parseRecord } from '@/records/stored'
import { toColumns } from '../download/to-rows'
import { matchesAttempt, type UploadAttempt } from '../unanswered'
import { sameVal } from './compare'
import { findUnchanged } from './digest'
import { getLinkKey, getLookupKeys, getOccasionKey, isAboutOtherResidents } from './keys'
import type { IsDeletedOnServer } from './seen'
import type { LocalRow, LocalRowWithStatus, ServerRow, SyncedTable } from './types'

interface Match {
  row?: LocalRowWithStatus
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
): Promise<LocalRowWithStatus[]> =>
  tx.sqlModel<LocalRowWithStatus>(
    `SELECT ${[...new Set(['id', 'reason', 'serverData', ...Object.keys(records[0]!)])].join()},
       ${buildRevertedRowCondition(entry)} AS isTurnedBack, ${buildUnsentCondition(entry)} AND NOT ${buildRevertedRowCondition(entry)} AS isChanged
     FROM ${entry.table} WHERE (${condition}) AND ${notDeletedCondition()}
     ORDER BY ${buildDuplicateRanking(entry).join()}`,
    values,
  )

/** Of several rows with the same key the one counts that the clean-up would keep. */
async function findKnownRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  isGone: IsDeletedOnServer,
): Promise<Find> {
  const unchanged = await findUnchanged(tx, entry, records)
  const news = records.filter((record) => !unchanged.has(record))
  const wanted: Record<string, unknown[]> = {}
  for (const record of news) {
    for (const { column } of getLookupKeys(entry, record)) {
      wanted[column] ??= []
      wanted[column].push(...getCaseVariants(record[column]))
    }
  }
  const condition = Object.keys(wanted)
    .map((column) => `${column} ${IN_LIST}`)
    .join(' OR ')
  const found = news.length ? await readRows(tx, entry, news, condition, Object.values(wanted)) : []
  const rows = new Map<string, LocalRowWithStatus[]>()
  for (const row of found) {
    for (const { key } of getLookupKeys(entry, row)) rows.set(key, [...(rows.get(key) ?? []), row])
  }
  return (record) => {
    const same = unchanged.get(record)
    if (same) return { row: same }
    const [surest, ...others] = getLookupKeys(entry, record).map(({ key }) => rows.get(key) ?? [])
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
    (record) => record.itemId && owners.has(String(record[owner]).toUpperCase()) && getLinkKey(entry, record),
  )
  if (!linkable.length) return 0

  const columns = ['id', 'itemId', ...linkKey.columns, ...(linkKey.day ? [linkKey.day] : [])]
  const found = await tx.sqlModel<LocalRow>(
    `SELECT ${columns.join()} FROM ${table} WHERE ${owner} ${IN_LIST} AND ${notDeletedCondition()}`,
    [linkable.flatMap((record) => getCaseVariants(record[owner]))],
  )
  const fitting = new Map<string | undefined, LocalRow[]>()
  for (const row of found) {
    const key = getLinkKey(entry, row)
    fitting.set(key, [...(fitting.get(key) ?? []), row])
  }
  const linked = linkable.flatMap((record) => {
    const [row, another] = fitting.get(getLinkKey(entry, record)) ?? []
    if (!row || another || !isBlank(row.itemId)) return []
    // Another record of that day is another visit.
    row.itemId = record.itemId
    return [{ id: row.id, itemId: record.itemId }]
  })
  return updateRowsWithoutJournal(table, linked, tx)
}

/** By the row's own id. Answers how many there were. */
const identifyRows = (tx: Tx, table: SyncedTable['table'], linked: ReadonlyMap<number, unknown>) =>
  updateRowsWithoutJournal(
    table,
    [...linked].map(([id, itemId]) => ({ id, itemId })),
    tx,
  )

const numbersIn = (household: unknown): string[] =>
  toRecords(parseRecord(household)?.familyMemberList).map(({ certNumId }) => normalizeIdNumber(certNumId))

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
    const head = normalizeIdNumber(headCertNum)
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
  attempts: readonly UploadAttempt[],
): Promise<number> {
  if (!attempts.length) return 0
  const { table } = entry
  const nameless = await tx.sqlModel<LocalRow>(
    `SELECT * FROM ${table}
     WHERE id ${IN_LIST} AND ifnull(itemId, '') = '' AND NOT ${buildDueVisitCondition(entry)} AND ${notDeletedCondition()}`,
    [attempts.map(({ id }) => id)],
  )
  const waiting = attempts.flatMap((attempt) => {
    const row = nameless.find(({ id }) => id === attempt.id)
    return row
      ? { attempt, occasion: getOccasionKey(entry, { ...row, ...toColumns(table, attempt.sent) }) }
      : []
  })
  const linked = new Map<number, unknown>()
  for (const record of records) {
    if (isBlank(record.itemId)) continue
    const own = getOccasionKey(entry, record)
    const form = parseRecord(record.data) ?? {}
    const found = waiting.find(
      ({ attempt, occasion }) => occasion === own && !linked.has(attempt.id) && matchesAttempt(attempt, form),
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
    if (!row?.isChanged || !isAboutOtherResidents(row, record)) return []
    const [form, known] = [parseRecord(row.data), parseRecord(row.serverData)]
    // Else it was corrected here.
    const wasGivenAway = known && isAboutOtherResidents(toColumns(table, known), record)
    if (!form || !wasGivenAway) return []
    const data = JSON.stringify(omitServerKeys(form))
    return { id: row.id, itemId: null, uploadStatus: '未上传', data, serverData: null }
  })
  return updateRowsWithoutJournal(table, parted, tx)
}

/** Also answers how many rows it has tied to their records. */
export async function findRows(
  tx: Tx,
  entry: SyncedTable,
  records: readonly ServerRow[],
  attempts: readonly UploadAttempt[],
  isGone: IsDeletedOnServer,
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
