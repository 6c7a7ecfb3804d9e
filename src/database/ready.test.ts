/*
 * Starts the database from different initial states through prepareDatabase and checks what is
 * left afterwards: rows, columns, recorded migrations and messages shown to the user. The tests
 * for older versions write a version number and rows by hand, let prepareDatabase apply the
 * migrations, then read the tables back. The platform is installed again before each test, and its
 * feedback object collects the toasts. A second prepareDatabase call within a test stands for the
 * next start of the application on the same data. The version comparison at the end needs no
 * database.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { platform } from '@/platform'
import { installTestPlatform, type TestFeedback } from '@/platform/testing'
import { DOUBT_REASONS } from '@/sync/doubt-reasons'
import { addModel, findModel, initTable, openDatabase, sqlModel } from './connection'
import { migrations } from './migrations/list'
import { compareVersions, getMigrationVersion } from './migrations/versions'
import { prepareDatabase, waitForSqliteReady } from './ready'
import { databaseSchema, type RowValues } from './schema'
import { runQueuedSqliteWriteStatement } from './write-queue'

let feedback: TestFeedback

beforeEach(() => {
  feedback = installTestPlatform().feedback
})

afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * The order of rowid is the order of insertion, so the versions can be compared directly with the
 * migration list.
 */
const readMigrationLedger = () => sqlModel('SELECT * FROM schema_migrations ORDER BY rowid')

/**
 * Opens the database without preparing it, so that no migration runs before the old state is
 * complete. Has to come before prepareDatabase and can run once per database, because CREATE TABLE
 * fails if schema_version exists. The extra statements run one after another, so a later one can
 * use a table from an earlier one.
 */
async function createOldDatabase(version: string, ...statements: string[]) {
  await openDatabase()
  await runQueuedSqliteWriteStatement('CREATE TABLE schema_version (id INTEGER PRIMARY KEY, version TEXT)')
  await runQueuedSqliteWriteStatement('INSERT INTO schema_version VALUES (1, ?)', [version])
  for (const sql of statements) await runQueuedSqliteWriteStatement(sql)
}

it('creates a new database and changes nothing at the second start', async () => {
  // Asks for the promise before the preparation begins. It has to be the same promise that the
  // preparation later resolves, otherwise the await below would never end.
  const ready = waitForSqliteReady()
  await prepareDatabase()
  await ready
  const tables = await sqlModel<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table'")
  const tableNames = tables.map(({ name }) => name)
  // Allows further tables, because the ledger of migrations and SQLite's own tables are listed
  // too.
  expect(tableNames).toEqual(expect.arrayContaining([...Object.keys(databaseSchema), 'audit_log']))
  const appliedMigrations = await readMigrationLedger()
  expect(appliedMigrations).toHaveLength(migrations.length)
  expect(await getMigrationVersion()).toBe(migrations.at(-1)?.version)

  await prepareDatabase()
  // Compares whole rows, so a migration that was recorded again or rewritten would be noticed even
  // if the count stayed the same.
  expect(await readMigrationLedger()).toEqual(appliedMigrations)
  expect(feedback.toasts).toEqual([])
})

it('accepts queries and writes while the database is being opened', async () => {
  // Isn't awaited here, so the write and the query are issued while the opening is still pending.
  // The result of the early query isn't checked, just that it doesn't fail; the query at the end
  // proves that the write has arrived.
  const preparation = prepareDatabase()
  const earlyWrite = addModel('profile', { id: 1, residentName: '王芳' })
  const earlyQuery = findModel('profile')
  await Promise.all([preparation, earlyWrite, earlyQuery])
  expect(await findModel('profile', ['residentName'])).toEqual([{ residentName: '王芳' }])
})

it('updates an older database and keeps its rows', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The numeric column stores the 19-digit itemId as an integer. It is far above 9007199254740991,
  // the largest integer up to which JavaScript numbers are exact, so reading it as a number would
  // change its last digits. The test therefore expects it back as text, digit for digit.
  await createOldDatabase(
    '1.0.5',
    "CREATE TABLE 'profile' ('id' INTEGER PRIMARY KEY AUTOINCREMENT, 'itemId' numeric, 'residentName' varchar, 'uploadStatus' varchar, 'data' varchar)",
    "INSERT INTO profile VALUES (7, '1734567890123456789', '王芳', '未上传', '{}')",
    'CREATE TABLE healtCheck (id INTEGER)',
  )
  await prepareDatabase()

  const [row] = await findModel('profile')
  // Sorts both lists, because the position of a column doesn't matter, but a missing or surplus
  // one does.
  expect(Object.keys(row!).sort()).toEqual(Object.keys(databaseSchema.profile).sort())
  expect(row).toMatchObject({
    id: 7,
    itemId: '1734567890123456789',
    residentName: '王芳',
    uploadStatus: '未上传',
    is_deleted: 0,
  })
  const appliedMigrations = await readMigrationLedger()
  expect(appliedMigrations.map(({ version }) => version)).toEqual(migrations.map(({ version }) => version))
  expect(feedback.toasts).toEqual(['数据库已修复，请重新同步数据'])
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('healtCheck'))

  await prepareDatabase()
  expect(await readMigrationLedger()).toEqual(appliedMigrations)
  // The feedback object has collected the toasts of both starts, so a length of 1 means that the
  // second start showed none.
  expect(feedback.toasts).toHaveLength(1)
})

it('stops at a migration that fails and continues there at the next start', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { run } = platform.sqlite
  // Fails just the statements that mention audit_log, so the migrations before that one succeed.
  // This is a plain assignment, which vi.restoreAllMocks doesn't undo; the test puts the original
  // function back itself before the second start.
  platform.sqlite.run = async (name, sql, values) => {
    if (sql.includes('audit_log')) throw new Error('disk I/O error')
    return run(name, sql, values)
  }
  // Resolves despite the error, because openAndMigrate catches a failed migration and carries on
  // with the older structure. The version stays at the last migration that was completed.
  await prepareDatabase()
  expect(await getMigrationVersion()).toBe('1.0.7')
  expect(feedback.toasts).toEqual([])
  platform.sqlite.run = run
  await prepareDatabase()
  expect(await getMigrationVersion()).toBe(migrations.at(-1)?.version)
  // Migrations completed at the first start must not be recorded a second time, which would make
  // the ledger longer than the list.
  expect(await readMigrationLedger()).toHaveLength(migrations.length)
  expect(feedback.toasts).toEqual(['数据库结构已更新'])
})

/** Updates a database of version 1.1.2, the last one before duplicates were deleted, and returns the remaining rows. */
async function prepareWithRows<T extends 'profile' | 'followUp' | 'familyFile' | 'personSign'>(
  table: T,
  rows: RowValues<T>[],
) {
  await createOldDatabase('1.1.2')
  await initTable(table)
  // Numbers the rows from 1 in the order given, so an expected ID is the position of a row in its
  // test case.
  const rowsWithIds = rows.map((row, position) => ({ id: position + 1, ...row }))
  await addModel(table as string, rowsWithIds)
  await prepareDatabase()
  return findModel(table)
}

const uploadedStatus = { uploadStatus: '已上传' }
const unsentStatus = { uploadStatus: '未上传' }
/**
 * All households get the same head, so that just the members tell them apart, unless a case
 * overrides a column.
 */
const createHousehold = (...members: string[]) => ({
  headCertNum: 'x1',
  data: { familyMemberList: members.map((certNumId) => ({ certNumId })) },
})

// Each `kept` lists the IDs that must remain. In the case of uploaded households, rows 1 and 2
// have the same members in another order, and the heads "x1" and " X1" count as equal, so the
// later row 2 stays. Row 3 has other members, row 4 is marked as deleted and goes, and row 5 stays
// because it has its own itemId. Among the contracts, row 1 gives way to row 2, but rows 4 and 5
// stay, because a signaTime of -1 doesn't prove that they are the same contract.
it.each([
  {
    what: 'unsent changes of a visit, and visits of another type',
    table: 'followUp',
    rows: [
      { itemId: 1, type: 1, ...unsentStatus },
      { itemId: 1, type: 1, ...uploadedStatus },
      { itemId: 1, type: 2, ...uploadedStatus },
    ],
    kept: [1, 3],
  },
  {
    what: 'the latest undeleted copy of an archive, and archives that are unsent or have no identifier',
    table: 'profile',
    rows: [
      { itemId: 1, ...uploadedStatus },
      { itemId: 1, ...uploadedStatus },
      { itemId: 1, ...uploadedStatus, is_deleted: 1 },
      { itemId: 2, ...unsentStatus },
      { itemId: 2, ...unsentStatus },
      { itemId: '', ...uploadedStatus },
      { itemId: '', ...uploadedStatus },
    ],
    kept: [2, 4, 5, 6, 7],
  },
  {
    what: 'the copy with pictures',
    table: 'followUp',
    rows: [
      { itemId: 1, type: 1, ...uploadedStatus, data: '{"photo":"data:image/png;base64,AA"}' },
      { itemId: 1, type: 1, ...uploadedStatus, data: '{"photo":""}' },
    ],
    kept: [1],
  },
  {
    what: 'all unsent households with the same head',
    table: 'familyFile',
    rows: [
      { ...createHousehold('a', 'b', 'c'), ...unsentStatus },
      { ...createHousehold('a', 'b', 'c', 'd', 'e'), ...unsentStatus },
      { ...createHousehold('a', 'b'), ...unsentStatus },
    ],
    kept: [1, 2, 3],
  },
  {
    what: 'uploaded households with the same head but different members',
    table: 'familyFile',
    rows: [
      { ...createHousehold('a', 'b'), ...uploadedStatus },
      { ...createHousehold('b', 'a'), ...uploadedStatus, headCertNum: ' X1' },
      { ...createHousehold('a', 'c'), ...uploadedStatus },
      { ...createHousehold('c'), ...uploadedStatus, is_deleted: 1 },
      { ...createHousehold('a', 'b'), itemId: 5, ...uploadedStatus },
    ],
    kept: [2, 3, 5],
  },
  {
    what: 'a household whose duplicate has lost its data',
    table: 'familyFile',
    rows: [
      { ...createHousehold('a'), ...uploadedStatus },
      { headCertNum: 'x1', ...unsentStatus },
    ],
    kept: [1, 2],
  },
  {
    what: 'visits with an invalid identifier from an earlier version',
    table: 'followUp',
    rows: ['null', 'null', 0, 0].map((itemId) => ({ itemId, type: 1, ...uploadedStatus })),
    kept: [1, 2, 3, 4],
  },
  {
    what: 'contracts with different or unknown signing dates',
    table: 'personSign',
    rows: [
      { certNumId: 'a', signaTime: 1, contractDocId: 'd', ...uploadedStatus },
      { certNumId: 'a', signaTime: 1, contractDocId: 'd', ...uploadedStatus },
      { certNumId: 'a', signaTime: 2, contractDocId: 'd', ...uploadedStatus },
      { certNumId: 'a', signaTime: -1, contractDocId: 'd', ...uploadedStatus },
      { certNumId: 'a', signaTime: -1, contractDocId: 'd', ...uploadedStatus },
    ],
    kept: [2, 3, 4, 5],
  },
] as const)('deletes duplicates but keeps $what', async ({ table, rows, kept }) => {
  // Copies the rows, because `as const` makes them readonly and the function takes a mutable
  // array.
  const remainingRows = await prepareWithRows(table, [...rows])
  expect(remainingRows.map(({ id }) => id)).toEqual(kept)
})

it('sets rows that a synchronisation has reverted to "未上传" back to "已上传", unless they were edited since', async () => {
  const markColumn = 'syncOrphanRevertedToNotUploadedAt'
  const remainingRows = await prepareWithRows('profile', [
    { ...unsentStatus, [markColumn]: 10, lastTime: 9 },
    { ...unsentStatus, [markColumn]: 10, lastTime: 11 },
    { ...unsentStatus, [markColumn]: 10 },
    { ...uploadedStatus, [markColumn]: 10 },
  ])
  // The mark is the time of the reversion. An edit at 9 came before the mark at 10, so the first
  // row is set back and loses its mark. An edit at 11 came later, so the second row stays unsent.
  // Without lastTime nothing shows whether the row was edited, so the third stays as well. The
  // last row is uploaded already and just loses its mark.
  expect(remainingRows.map((row) => [row.uploadStatus, row[markColumn]])).toEqual([
    ['已上传', null],
    ['未上传', 10],
    ['未上传', 10],
    ['已上传', null],
  ])
})

it('corrects contracts and archives that version 1.1.12 has stored with wrong values', async () => {
  await createOldDatabase('1.1.12')
  await initTable('familyFile')
  await initTable('profile')
  await initTable('personSign')
  const terminationKeys = ['isTerminContract', 'dissolTime', 'dissolver', 'dissolverSigin', 'terminReason']
  const createTermination = (code: string) => Object.fromEntries(terminationKeys.map((key) => [key, code]))
  // The null entry checks that a gap in the list survives the correction. infoNum has to stay as
  // it is, while id and contractorId are replaced.
  const createContractMembers = (id: number | string) => [
    { id, contractorId: id, infoNum: '1734567890123456789' },
    null,
  ]
  // Has its own long ID and number, so its termination fields count as real and must come back
  // unchanged.
  const sentContract = {
    ...createTermination('1'),
    id: '1734567890123456780',
    no: 'JT1',
    contractItemList: createContractMembers('1734567890123456781'),
  }
  // Carries the same termination and member IDs as the sent contract but has the ID 0. These
  // values must be emptied, and the member IDs set to 0.
  const renewedContract = {
    id: 0,
    ...createTermination('1'),
    contractItemList: createContractMembers('1734567890123456781'),
  }
  // The text of the second row isn't JSON. It must neither be changed nor keep the first row from
  // being corrected.
  await addModel('familyFile', [
    {
      id: 1,
      ...unsentStatus,
      data: JSON.stringify({ remark: '', contractFormList: [renewedContract, null, sentContract] }),
    },
    { id: 2, ...unsentStatus, data: 'unreadable' },
  ])
  const personalContracts = ['', '1734567890123456780'].map((id) => ({
    id,
    signingStatus: '3',
    ...createTermination('1'),
  }))
  await addModel(
    'personSign',
    personalContracts.map((contract, i) => ({
      id: i + 1,
      certNumId: `${i}`,
      data: JSON.stringify(contract),
    })),
  )
  const markColumn = 'syncOrphanRevertedToNotUploadedAt'
  const reason = '家庭档案还没有编号，重新上传个人档案后由服务器编号'
  // Here the mark is negative. The row must lose it and get the current wording of the reason, but
  // remain unsent.
  await addModel('profile', { id: 1, ...unsentStatus, reason, [markColumn]: -10 })
  await prepareDatabase()

  const [householdRow, unreadableRow] = await findModel('familyFile')
  expect(JSON.parse(String(householdRow!.data))).toEqual({
    remark: '',
    contractFormList: [
      { ...renewedContract, ...createTermination(''), contractItemList: createContractMembers(0) },
      null,
      sentContract,
    ],
  })
  expect(unreadableRow!.data).toBe('unreadable')
  const contracts = await findModel('personSign')
  expect(contracts.map(({ data }) => JSON.parse(String(data)))).toEqual([
    { id: '', signingStatus: '', ...createTermination('') },
    personalContracts[1],
  ])
  expect(await findModel('profile')).toMatchObject([
    { ...unsentStatus, reason: DOUBT_REASONS.unnumbered, [markColumn]: null },
  ])
})

it('clears the date of first visits that no doctor has filled in', async () => {
  await createOldDatabase('1.1.13')
  await initTable('followUp')
  const data = JSON.stringify({ firstFollowUp: true, followupDate: '2026-05-01' })
  const untouchedVisit = {
    type: 1,
    followupDate: 1,
    nextFlupDate: 1,
    compeleteRate: '10',
    ...unsentStatus,
    data,
  }
  // The first two rows must lose their date, and the failed one also its error and its failed
  // status. The other four each differ in one respect that rules this out: uploaded, no
  // firstFollowUp in the data, data that can't be parsed, or values filled in from elsewhere.
  const rows = [
    untouchedVisit,
    { ...untouchedVisit, uploadStatus: '上传失败', reason: '症状不能为空' },
    { ...untouchedVisit, ...uploadedStatus, itemId: 7 },
    { ...untouchedVisit, data: '{"systolicPress":"130"}' },
    { ...untouchedVisit, data: '{"firstFollowUp":tr' },
    // Filled in from a check-up.
    { ...untouchedVisit, nextFlupDate: 2, compeleteRate: '40' },
  ]
  await addModel(
    'followUp',
    rows.map((row, i) => ({ id: i + 1, ...row })),
  )
  await prepareDatabase()
  const dueVisit = { ...unsentStatus, followupDate: null, nextFlupDate: 1 }
  const remainingVisits = await findModel<{ data: string }>('followUp')
  // Compares the last four rows with their input, so they must be unchanged. nextFlupDate stays 1
  // in the cleared visits, because just the date of the visit itself is removed.
  expect(remainingVisits).toMatchObject([dueVisit, { ...dueVisit, reason: '' }, ...rows.slice(2)])
  // The date is stored twice, in a column and inside the data, and both copies have to be cleared:
  // the column becomes null, the text empty.
  expect(JSON.parse(remainingVisits[0]!.data)).toEqual({ firstFollowUp: true, followupDate: '' })
})

// Parts are compared as numbers: 10 is above 9, although "1.0.10" would sort before "1.0.9" as
// text. A part that is absent counts as 0, and one that isn't a number ranks below 1.
it.each([
  ['1.0.10', '1.0.9', 1],
  ['1.1', '1.1.0', 0],
  ['1.0.x', '1.0.1', -1],
])('compares version %s with %s', (a, b, result) => {
  expect(compareVersions(a, b)).toBe(result)
})
