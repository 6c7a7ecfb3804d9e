/*
 * Checks the database functions against a real SQLite database: how values are stored, what the
 * write functions count and journal, and how errors reach the caller. Most tests write to the
 * table `profile`, which is set up anew before each of them, and read it back through the same
 * module. The last ones only compare generated SQL and need no rows.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fileLogger } from '@/logging/file-logger'
import { installTestPlatform } from '@/platform/testing'
import {
  addModel,
  delModel,
  editModel,
  findModel,
  initTable,
  openDatabase,
  pageModel,
  sqlModel,
} from './connection'
import { journal } from './journal'
import { toSqliteValueLiteral } from './literals'
import type { ColumnDefinitions } from './schema'
import { buildCreateTableSql } from './table-sql'
import { runQueuedSqliteWriteStatement } from './write-queue'

beforeEach(async () => {
  // The platform has to be installed first, because `openDatabase` opens the file through it. The
  // tests reuse IDs such as 1 and count all rows, so they rely on an empty table.
  installTestPlatform()
  await openDatabase()
  await initTable('profile')
})

afterEach(() => {
  vi.restoreAllMocks()
})

it('stores values of every type alike, whether bound or written as literals', async () => {
  const values = {
    residentName: "O'Neil",
    certNumId: true,
    lastTime: new Date(1_700_000_000_000),
    delete_time: Number.NaN,
    log_data: undefined,
    data: { list: ["it's"] },
  }
  await addModel('profile', { id: 1, ...values })
  const literals = Object.values(values).map(toSqliteValueLiteral)
  const columns = Object.keys(values).join()
  // Takes the second path: the same values as text within the statement, without `id`, which the
  // database assigns.
  await runQueuedSqliteWriteStatement(`INSERT INTO profile (${columns}) VALUES (${literals.join()})`)
  const [boundRow, literalRow] = await findModel('profile', Object.keys(values))
  // The column `certNumId` holds text, so true comes back as '1' and not as a number. NaN and
  // undefined both become null, and the date becomes its milliseconds.
  expect(boundRow).toEqual({
    residentName: "O'Neil",
    certNumId: '1',
    lastTime: 1_700_000_000_000,
    delete_time: null,
    log_data: null,
    data: '{"list":["it\'s"]}',
  })
  expect(literalRow).toEqual(boundRow)
})

it('keeps every digit of a long server identifier', async () => {
  // Lies above 2^53, so a conversion to a JavaScript number would change its last digits.
  const itemId = '1734567890123456789'
  await addModel('profile', { id: 1, itemId })
  expect(await findModel('profile', ['itemId'])).toEqual([{ itemId }])
  expect(await findModel('profile', 'itemId = ?', [itemId])).toHaveLength(1)
})

it('returns the number of changed rows and writes each operation to the journal', async () => {
  const rows = Array.from({ length: 5 }, (_, i) => ({ id: i + 1, residentName: `R${i + 1}` }))
  expect(await addModel('profile', rows)).toBe(5)
  expect(await editModel('profile', 'id > ?', { reason: 'late' }, [3])).toBe(2)
  // Matches no row and yet appears in the journal, as the first 'delete' below: setting
  // `is_deleted` to 1 counts as a deletion there, while `delModel` writes 'physical_delete'.
  expect(await editModel('profile', 'id = 9', { is_deleted: 1 })).toBe(0)
  // Without a condition, the data is the second argument and all five rows change.
  expect(await editModel('profile', { compeleteRate: '10' })).toBe(5)
  // The condition leaves the IDs 2 to 5. With two rows per page, the second page holds 4 and 5.
  expect(await pageModel('profile', { column: 'id', where: 'id > ?', count: 2, number: 2 }, [1])).toEqual([
    { id: 4 },
    { id: 5 },
  ])
  expect(await delModel('profile', 'residentName = ?', ['R1'])).toBe(1)
  expect(await delModel('profile')).toBe(4)
  const actions = ['add', 'update', 'delete', 'update', 'physical_delete', 'physical_delete']
  const journaled = await journal.readOps()
  // Compares only the last six operations, so earlier ones in the journal don't matter.
  expect(journaled.slice(-actions.length).map(({ action }) => action)).toEqual(actions)
})

it('reports a full disk when a list of records doesn’t fit', async () => {
  const [pages] = await sqlModel('PRAGMA page_count')
  // Leaves room for one more page. The second record, with 100,000 characters, exceeds even the
  // largest SQLite page of 65,536 bytes, so the list can't fit.
  await sqlModel(`PRAGMA max_page_count = ${Number(pages?.page_count) + 1}`)
  const rows = [{ data: 'A' }, { data: 'B'.repeat(100_000) }]
  await expect(addModel('profile', rows)).rejects.toThrow('full')
})

it('rejects unknown tables and logs failed writes', async () => {
  // Observes the log through a spy, which `afterEach` removes again.
  const errorLog = vi.spyOn(fileLogger, 'error')
  await expect(initTable('visits')).rejects.toThrow('请定义model')
  await expect(findModel('')).rejects.toThrow('The first parameter tableName is required')
  await expect(addModel('visits', { id: 1 })).rejects.toThrow('no such table')
  expect(errorLog).toHaveBeenCalledWith('SQLITE-WRITE', '写入失败(数据未落库)', {
    action: 'add',
    table: 'visits',
    message: expect.stringContaining('no such table'),
  })
})

it.each<[string, ColumnDefinitions, string]>([
  [
    'an auto-incremented key',
    { id: { type: 'number', primaryKey: true, autoIncrement: true }, name: 'text' },
    "'id' INTEGER PRIMARY KEY AUTOINCREMENT, 'name' varchar",
  ],
  [
    'a key of two columns',
    { a: { type: 'text', primaryKey: true, notNull: true }, b: { type: 'date', primaryKey: true } },
    "'a' varchar NOT NULL, 'b' timestamp, PRIMARY KEY (a,b)",
  ],
  [
    'default values other than 0',
    { a: { type: 'number', default: 5, unique: true }, b: { type: 'number', default: 0 } },
    "'a' numeric DEFAULT 5 UNIQUE, 'b' numeric",
  ],
])('builds the SQL of a table with %s', (_, columns, columnsSql) => {
  // The cases also fix what is left out: a default of 0 produces no DEFAULT, and a key of two
  // columns moves to the end as one PRIMARY KEY clause.
  expect(buildCreateTableSql('t', columns)).toBe(`CREATE TABLE 't' (${columnsSql})`)
})
