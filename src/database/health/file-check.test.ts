/*
 * Damages, removes or half-replaces database files on a test platform, runs the check on them, and
 * compares what is left: the rows, the kept copies, the stored marks and the messages shown.
 * Damage is done in SQL through a separate connection, which is closed again before the check
 * opens the file. The tests share the device, which is installed anew before each of them and
 * holds the documents and questions they inspect.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { closeDatabase, openDatabase } from '../connection'
import { execSql } from '../operations'
import { getResumeCursor, saveResumeCursor } from '../resume-cursor'
import { checkDatabaseFile, getJournalDaysToCheck, markJournalChecked } from './file-check'
import { readDatabaseCorruptionMarker } from './guard'
import { backUpDatabaseStructure } from './structure-backup'
import { VACUUM_BACKUP_PATH } from './vacuum'

const DATABASE_PATH = '_doc/korvel.db'

let device: ReturnType<typeof installTestPlatform>

beforeEach(() => {
  device = installTestPlatform()
  // Gives each test a starting point of 3 days of journal to search. Replacing the database file
  // removes this mark, and the result then rises to 30.
  markJournalChecked()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

afterEach(() => {
  vi.restoreAllMocks()
})

async function runStatements(path: string, ...statements: string[]): Promise<void> {
  await platform.sqlite.open('test', path)
  for (const sql of statements) await platform.sqlite.run('test', sql)
  await platform.sqlite.close('test')
}

async function readRows(): Promise<unknown> {
  await platform.sqlite.open('test', DATABASE_PATH)
  const rows = await platform.sqlite.query('test', 'SELECT a FROM t ORDER BY id').catch(() => 'no table')
  await platform.sqlite.close('test')
  return rows
}

const damageTable = () =>
  runStatements(
    DATABASE_PATH,
    'PRAGMA writable_schema = ON',
    "UPDATE sqlite_schema SET rootpage = 99 WHERE name = 't'",
  )
/**
 * Expects a table followed by two indexes: the definitions are on page 1, the table on page 2, the
 * indexes on pages 3 and 4. 7 - 3 = 4 and 7 - 4 = 3 give each index the tree of the other, while
 * the table stays readable.
 */
const swapIndexes = () =>
  runStatements(
    DATABASE_PATH,
    'PRAGMA writable_schema = ON',
    "UPDATE sqlite_schema SET rootpage = 7 - rootpage WHERE type = 'index'",
  )
const eraseRows = () =>
  runStatements(
    DATABASE_PATH,
    'UPDATE sqlite_dbpage SET data = zeroblob(page_size) FROM pragma_page_size WHERE pgno > 1',
  )
/**
 * Without a backup, only this marker makes the check run integrity_check, which compares indexes
 * with their tables. Otherwise just the definitions are read, and swapped indexes would go
 * unnoticed.
 */
const setCorruptionMarker = () => platform.storage.set('__db_corruption_detected__', '{"count":1}')

const [firstRow, bothRows] = [[{ a: 'one' }], [{ a: 'one' }, { a: 'two' }]]

it.each([
  { name: 'keeps an intact file instead of restoring an older backup', backup: true, rows: bothRows },
  {
    name: 'replaces a damaged file with the backup',
    backup: true,
    damage: damageTable,
    rows: firstRow,
    message: '完整备份',
  },
  {
    name: 'repairs damaged indexes without losing a row',
    damage: swapIndexes,
    rows: bothRows,
    message: '能读出的数据',
  },
  {
    name: 'creates a new database if nothing can be read',
    damage: eraseRows,
    rows: 'no table',
    message: '已新建数据库',
  },
])('checks the database file: $name', async ({ backup, damage, rows, message }) => {
  await runStatements(
    DATABASE_PATH,
    'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)',
    'CREATE INDEX i ON t (a)',
    'CREATE INDEX j ON t (id)',
    "INSERT INTO t (a) VALUES ('one')",
  )
  // The backup is made between the two inserts, so the number of rows tells whether the file was
  // kept or replaced by the backup.
  if (backup) await platform.sqlite.copy(DATABASE_PATH, VACUUM_BACKUP_PATH)
  await runStatements(DATABASE_PATH, "INSERT INTO t (a) VALUES ('two')")
  await damage?.()
  if (damage) setCorruptionMarker()
  device.documents.set('damaged/cut-off.db.part', 'the beginning of a copy')
  saveResumeCursor('t', { current: 4, account: 'a', posturl: 'http://server' })

  await checkDatabaseFile()
  expect(await readRows()).toEqual(rows)
  expect(await platform.sqlite.exists(VACUUM_BACKUP_PATH)).toBe(false)
  expect(readDatabaseCorruptionMarker()).toBeUndefined()
  expect(getJournalDaysToCheck()).toBe(message ? 30 : 3)
  expect(getResumeCursor('t')?.current).toBe(message ? undefined : 4)
  expect(device.feedback.questions.map(({ content }) => content)).toEqual(
    message ? [expect.stringContaining(message)] : [],
  )
  expect([...device.documents.keys()]).toEqual(
    message ? [expect.stringMatching(/^damaged\/korvel-.*\.db$/)] : [],
  )
})

it('clears the digests of a repaired file, so that all records are compared with the server’s', async () => {
  await runStatements(
    DATABASE_PATH,
    'CREATE TABLE t (a TEXT, digest INTEGER)',
    'CREATE INDEX i ON t (a)',
    'CREATE INDEX j ON t (digest)',
    "INSERT INTO t VALUES ('one', 5)",
  )
  await swapIndexes()
  setCorruptionMarker()
  await checkDatabaseFile()
  await platform.sqlite.open('test', DATABASE_PATH)
  expect(await platform.sqlite.query('test', 'SELECT * FROM t')).toEqual([{ a: 'one', digest: null }])
  await platform.sqlite.close('test')
})

/**
 * Zeroes the last page that meets the condition. The 512 bytes have to match the page size that
 * the test below sets.
 */
const buildErasePageSql = (page: string) =>
  `UPDATE sqlite_dbpage SET data = zeroblob(512) WHERE pgno = (
     SELECT pageno FROM dbstat WHERE ${page} ORDER BY pageno DESC LIMIT 1
   )`

// The number is the least count of rows that must survive. Only an erased leaf page may cost rows,
// at most ten of 2,000. In the case of the row count, x'0020' overwrites the cell count in the
// page header with 32, more than such a page can hold of these long rows.
it.each([
  ['a page of an index', buildErasePageSql("name = 'i'"), 2_000],
  ['a page of rows', buildErasePageSql("name = 't' AND pagetype = 'leaf'"), 1_990],
  ['an internal page of a table', buildErasePageSql("name = 't' AND pagetype = 'internal'"), 2_000],
  ['the root page of a table', buildErasePageSql("name = 't' AND path = '/'"), 2_000],
  [
    'the row count of a page',
    `UPDATE sqlite_dbpage SET data = CAST(substr(data, 1, 3) || x'0020' || substr(data, 6) AS BLOB) WHERE pgno = (
       SELECT pageno FROM dbstat WHERE name = 't' AND pagetype = 'leaf' ORDER BY unused DESC LIMIT 1
     )`,
    2_000,
  ],
  ['the first page of the file', buildErasePageSql('pageno = 1'), 2_000],
  ['a letter of a table definition', "UPDATE sqlite_schema SET sql = replace(sql, 'TABLE', 'T BLE')", 2_000],
])('recovers all intact rows despite damage to %s', async (_, damage, minRowCount) => {
  await openDatabase()
  // The page size has to come first, because it takes effect only while the file is empty. The
  // recursion runs to n = 3001, so the DELETE removes 1,001 rows and leaves 2,000. A result above
  // that would mean that deleted rows had come back.
  for (const sql of [
    'PRAGMA page_size = 512',
    'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)',
    'CREATE TABLE other (id INTEGER PRIMARY KEY, a TEXT, b)',
    'CREATE INDEX i ON t (a)',
    `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n <= 3000)
     INSERT INTO t SELECT n, n || ' ${'x'.repeat(700)}' FROM numbers`,
    'DELETE FROM t WHERE id > 2000',
  ])
    await execSql(sql)
  // The structure has to be saved before the damage. The check hands it to the salvage, as the
  // definitions in the file may be unreadable.
  await backUpDatabaseStructure()
  await closeDatabase()
  await runStatements(DATABASE_PATH, 'PRAGMA writable_schema = ON', damage)
  setCorruptionMarker()
  await checkDatabaseFile()
  const remainingRows = await readRows()
  expect(Array.isArray(remainingRows) && remainingRows.length).toBeGreaterThanOrEqual(minRowCount)
  expect(Array.isArray(remainingRows) && remainingRows.length).toBeLessThanOrEqual(2_000)
  expect(device.feedback.questions).toMatchObject([{ content: expect.stringContaining('能读出的数据') }])
})

it('accepts a sound file although incomplete copies can’t be deleted', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(platform.files, 'list').mockRejectedValue(new Error('unreadable folder'))
  await runStatements(DATABASE_PATH, 'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)')
  await checkDatabaseFile()
  expect(await readRows()).toEqual([])
})

it('finishes restoring a backup after an interruption', async () => {
  await runStatements(
    VACUUM_BACKUP_PATH,
    'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)',
    "INSERT INTO t (a) VALUES ('one')",
  )
  await checkDatabaseFile()
  expect(await readRows()).toEqual(firstRow)
})

it('keeps the damaged file and reports it once if restoring the backup is interrupted', async () => {
  await runStatements(
    DATABASE_PATH,
    'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)',
    "INSERT INTO t (a) VALUES ('one')",
  )
  await platform.sqlite.copy(DATABASE_PATH, VACUUM_BACKUP_PATH)
  await damageTable()
  // Fails once, after the target is gone. The backup was made before this line, so the mock
  // catches the copy that replaces the damaged file; later calls copy for real.
  vi.spyOn(platform.sqlite, 'copy').mockImplementationOnce(async (_from, to) => {
    await platform.sqlite.remove(to)
    throw new Error('database or disk is full')
  })
  await expect(checkDatabaseFile()).rejects.toThrow('full')
  const keptFiles = [...device.documents.keys()]
  expect(keptFiles).toHaveLength(1)
  expect(device.feedback.questions).toEqual([])

  // The first run finds no file, copies the backup and shows the message that was stored before
  // the failure. The second finds a sound file and nothing left to report.
  await checkDatabaseFile()
  await checkDatabaseFile()
  expect(await readRows()).toEqual(firstRow)
  expect([...device.documents.keys()]).toEqual(keptFiles)
  expect(device.feedback.questions).toMatchObject([{ content: expect.stringContaining('完整备份') }])
})

it.each([
  { name: 'reports a deleted database', existedBefore: true, messages: ['清理软件'] },
  { name: 'reports nothing on a new device', existedBefore: false, messages: [] },
])('checks the database file: $name', async ({ existedBefore, messages }) => {
  if (existedBefore) {
    await openDatabase()
    // The saved structure is what tells a deleted database from a new device: without it, a
    // missing file is not reported.
    await backUpDatabaseStructure()
    await closeDatabase()
    await platform.sqlite.remove(DATABASE_PATH)
  }
  await checkDatabaseFile()
  await openDatabase()
  await closeDatabase()
  await checkDatabaseFile()
  expect(device.feedback.questions.map(({ content }) => content)).toEqual(
    messages.map((text) => expect.stringContaining(text)),
  )
  expect(getJournalDaysToCheck()).toBe(existedBefore ? 30 : 3)
})

it('leaves a damaged file in place if the device has no space to repair it', async () => {
  await runStatements(
    DATABASE_PATH,
    'CREATE TABLE t (id INTEGER PRIMARY KEY, a TEXT)',
    "INSERT INTO t (a) VALUES ('one')",
  )
  await damageTable()
  const removeFile = vi.spyOn(platform.sqlite, 'remove')
  // A full disk isn't corruption, so the error is passed on instead of being taken for a file
  // without readable rows. The copy made beforehand is deleted again.
  vi.spyOn(platform.sqlite, 'salvage').mockRejectedValue(new Error('database or disk is full'))
  await expect(checkDatabaseFile()).rejects.toThrow('full')
  expect(removeFile).not.toHaveBeenCalled()
  expect(device.documents.size).toBe(0)
})
