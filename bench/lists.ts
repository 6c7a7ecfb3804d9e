/**
 * Measures how long the first page of long lists takes with each filter: its SQL statements alone, and the whole
 * function that reads it.
 */
import dayjs from 'dayjs'
import { addModel, sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { readDayCounts } from '@/lists/filters/day-counts'
import { readQuarterCounts } from '@/lists/filters/quarter-counts'
import { defaultArchiveFilters, readArchives } from '@/modules/archive/list-rows'
import { constitutionListConfig } from '@/modules/constitution/list'
import { defaultHouseholdFilters, readHouseholds } from '@/modules/household/list-rows'
import { platform, type SqlInput } from '@/platform'
import { recordKinds } from '@/records/kinds'
import type { VisitRecordKind, VisitTable } from '@/visits/kind'
import { defaultVisitFilters } from '@/visits/list/filters'
import { readVisits } from '@/visits/list/read-visits'
import { median } from './median'

/**
 * Multiplied by `VISITS_PER_RESIDENT`, this gives the 200,000 rows that the names in
 * `measuredLists` promise. Change them together.
 */
const RESIDENT_COUNT = 5_000
const VISITS_PER_RESIDENT = 40
/**
 * `fillTable` writes only whole batches, so the `rows` of each list must be a multiple of this.
 */
const BATCH_SIZE = 500
const QUARTER_MS = 91 * 86_400_000
const MEASUREMENT_ROUNDS = 7

/**
 * Read once, so that all visits are dated from the same moment, however long filling the tables
 * takes.
 */
const NOW = Date.now()
const LONG_TEXT = '一般情况良好，按时服药。'.repeat(60)

/**
 * Pads the index to six digits, so that each number has 18 characters: 42 gives
 * 330106195203000042. Visits and household members use the same function, and an equal index
 * therefore means the same person.
 */
const createIdNumber = (residentIndex: number) => `330106195203${String(residentIndex).padStart(6, '0')}`
/**
 * Produces twelve codes, ending in 0 to 11, so each grid holds about a twelfth of the rows.
 */
const createGridCode = (row: number) => `4399210010${row % 12}`
const createResidentColumns = (residentIndex: number) => ({
  residentName: `王秀英${residentIndex}`,
  certNumId: createIdNumber(residentIndex),
  is_deleted: 0,
})

/** Returns a function that creates a visit from its row number. The earliest visits of all residents come first. */
const createVisitRowFactory = (table: VisitTable) => (row: number) => {
  // Row 12,345 belongs to resident 2,345 and is the visit of 38 quarters ago, since 40 -
  // floor(12,345 / 5,000) = 38. The last 5,000 rows are one quarter old at most, and the offset
  // within the quarter stays below a full one, so no visit is dated later than `NOW`.
  const residentIndex = row % RESIDENT_COUNT
  const quartersAgo = VISITS_PER_RESIDENT - Math.floor(row / RESIDENT_COUNT)
  // Spreads the visits over a quarter, so that some residents have already had one in the current quarter.
  const followupDate =
    NOW - quartersAgo * QUARTER_MS + Math.floor((residentIndex / RESIDENT_COUNT) * QUARTER_MS)
  // Only every fiftieth resident's latest visit is 未上传, which makes 100 of the 200,000 rows. For
  // other tables than `followUp`, the spread of `false` adds no `type` key at all.
  return {
    ...createResidentColumns(residentIndex),
    followupDate,
    nextFlupDate: followupDate + QUARTER_MS,
    lastTime: followupDate,
    compeleteRate: '100',
    uploadStatus: quartersAgo === 1 && residentIndex % 50 === 0 ? '未上传' : '已上传',
    divisionId: createGridCode(residentIndex),
    ...(table === 'followUp' && { type: 1 }),
    data: JSON.stringify({ specPopClass: '05', text: LONG_TEXT }),
  }
}

/**
 * Every tenth archive is 87 percent complete and every fourth has population classes. The save
 * times are a minute apart, so the order by time is unambiguous.
 */
const createArchiveRow = (row: number) => ({
  ...createResidentColumns(row),
  lastTime: 1_700_000_000_000 + row * 60_000,
  compeleteRate: row % 10 ? '100.00' : '87',
  uploadStatus: '已上传',
  specPopClass: row % 4 ? '' : '02,05',
  divisionId: createGridCode(row),
  data: JSON.stringify({ phoneNum: '', text: LONG_TEXT }),
})

/**
 * `assesTime` is the day of the same timestamp in local time, so the two columns agree. With a row
 * per minute, a day has 1,440 records, and the 100,000 rows reach from mid-November 2023 into
 * January 2024, which includes the two days that the 体检日期 filter asks for.
 */
function createConstitutionRow(row: number) {
  const examDateTamp = 1_700_000_000_000 + row * 60_000
  return {
    ...createResidentColumns(row),
    assesTime: dayjs(examDateTamp).format('YYYY-MM-DD'),
    examDateTamp,
    bodyType: '平和质',
    statusName: row % 50 ? '已上传' : '未上传',
    healthineseMedicineResultList: LONG_TEXT,
  }
}

/** Creates a household of three. Only those in the first rows have members with visits. */
function createHouseholdRow(row: number) {
  // Household 0 has residents 0 to 2, household 1 has 3 to 5, and so on. Visits exist for
  // residents 0 to 4,999, so household 1,666 is the last one with any: its first two members are
  // 4,998 and 4,999.
  const familyMemberList = [0, 1, 2].map((member) => ({
    residentName: `王秀英${member}`,
    certNumId: createIdNumber(row * 3 + member),
    relationship: '99',
  }))
  // The head is also the first member, so `headCertNum` has to equal that member's number.
  return {
    headResidentName: '王秀英0',
    headCertNum: familyMemberList[0]!.certNumId,
    familyMembers: '王秀英0@02，王秀英1@99，王秀英2@99',
    createDate: 1_700_000_000_000 + row * 60_000,
    uploadStatus: '已上传',
    divisionId: createGridCode(row),
    is_deleted: 0,
    data: JSON.stringify({ familyMemberList, remark: LONG_TEXT }),
  }
}

const FIRST_PAGE = { number: 1, size: 20 }

/**
 * `fillTable` calls `write` with the numbers from 0 to `rows` - 1. The `reads` run only
 * afterwards, on the filled table.
 */
interface MeasuredList {
  table: string
  rows: number
  /** Creates the columns of a row. */
  write: (row: number) => Record<string, unknown>
  /** Functions that read the first page, by the name of their filter. */
  reads: Readonly<Record<string, () => Promise<unknown>>>
}

/**
 * This and the next two return a function instead of a promise, so nothing is read while
 * `measuredLists` is being built. Each changes only the given filters and keeps the list's
 * defaults for the others.
 */
const createArchivePageReader = (filters: Partial<typeof defaultArchiveFilters>) => () =>
  readArchives({ ...defaultArchiveFilters, ...filters }, FIRST_PAGE)
const createHouseholdPageReader = (filters: Partial<typeof defaultHouseholdFilters>) => () =>
  readHouseholds({ ...defaultHouseholdFilters, ...filters }, FIRST_PAGE)

const createConstitutionPageReader = (filters: Partial<typeof constitutionListConfig.filters>) => () =>
  constitutionListConfig.load({ ...constitutionListConfig.filters, ...filters }, FIRST_PAGE)

/** No row matches this filter, so that the whole table is searched. */
const NAME_FILTER = { searchText: '张秀英' }
/**
 * The opposite of `NAME_FILTER`: all numbers from `createIdNumber` start with these digits, so
 * every row contains them.
 */
const ID_NUMBER_FILTER = { searchText: '3301061952' }
/**
 * The code of remainder 3. It isn't the beginning of another code, whereas the one ending in 1
 * also begins those of 10 and 11.
 */
const GRID_FILTER = { divisionId: '43992100103' }
const NEARBY_DAY_RANGE = [-20, 20].map((days) => dayjs().add(days, 'day').format('YYYY-MM-DD'))

/** Returns functions that read the first page with each filter, and two that count visits by quarter and by day. */
function createVisitReaders(kind: VisitRecordKind): MeasuredList['reads'] {
  const createPageReader = (filters: Partial<typeof defaultVisitFilters>) => () =>
    readVisits(kind, { ...defaultVisitFilters, ...filters }, FIRST_PAGE)
  // The two counting functions take the table and the type directly instead of the list's filters.
  const visitsToCount = { tableName: kind.table, type: kind.type }
  return {
    'no filter': createPageReader({}),
    'part of a name': createPageReader(NAME_FILTER),
    'part of an ID number': createPageReader(ID_NUMBER_FILTER),
    'a grid': createPageReader(GRID_FILTER),
    未上传: createPageReader({ uploadStatus: '未上传' }),
    追加随访: createPageReader({ append: '1' }),
    '已随访-本季度': createPageReader({ quarterComplete: '1' }),
    '未随访-本季度': createPageReader({ quarterComplete: '2' }),
    下次随访: createPageReader({ nextFlupDateRange: NEARBY_DAY_RANGE }),
    保存时间: createPageReader({ lastTime: NEARBY_DAY_RANGE }),
    随访时间: createPageReader({ followupDateRange: NEARBY_DAY_RANGE }),
    查看历史: createPageReader({ checked: true }),
    'counts by quarter': () => readQuarterCounts(visitsToCount, ''),
    'counts by day': () => readDayCounts(visitsToCount, 'nextFlupDate', ''),
  }
}

/**
 * The order matters. `measureFirstPages` fills the tables from top to bottom and leaves them
 * filled, so the visits are already stored when the households, whose `visitStatus` filters
 * concern them, are read.
 */
const measuredLists: Readonly<Record<string, MeasuredList>> = {
  '200,000 visits': {
    table: 'followUp',
    rows: RESIDENT_COUNT * VISITS_PER_RESIDENT,
    write: createVisitRowFactory('followUp'),
    reads: createVisitReaders(recordKinds.hypertension),
  },
  '200,000 general visits': {
    table: 'commonFollowUp',
    rows: RESIDENT_COUNT * VISITS_PER_RESIDENT,
    write: createVisitRowFactory('commonFollowUp'),
    reads: createVisitReaders(recordKinds.general),
  },
  '100,000 archives': {
    table: 'profile',
    rows: 100_000,
    write: createArchiveRow,
    reads: {
      'no filter': createArchivePageReader({}),
      'part of a name': createArchivePageReader(NAME_FILTER),
      'part of an ID number': createArchivePageReader(ID_NUMBER_FILTER),
      'a grid': createArchivePageReader(GRID_FILTER),
      未上传: createArchivePageReader({ uploadStatus: '未上传' }),
      高血压或糖尿病: createArchivePageReader({ specPopClass: '3' }),
      缺项: createArchivePageReader({ ziliaoStatus: '2' }),
    },
  },
  '100,000 constitution records': {
    table: 'chineseMedicine',
    rows: 100_000,
    write: createConstitutionRow,
    reads: {
      'no filter': createConstitutionPageReader({}),
      'part of a name': createConstitutionPageReader(NAME_FILTER),
      'part of an ID number': createConstitutionPageReader(ID_NUMBER_FILTER),
      未上传: createConstitutionPageReader({ uploadStatus: '未上传' }),
      体检日期: createConstitutionPageReader({ examDateTamp: ['2023-12-01', '2023-12-02'] }),
    },
  },
  '30,000 households': {
    table: 'familyFile',
    rows: 30_000,
    write: createHouseholdRow,
    reads: {
      'no filter': createHouseholdPageReader({}),
      'part of a name': createHouseholdPageReader(NAME_FILTER),
      'part of an ID number': createHouseholdPageReader(ID_NUMBER_FILTER),
      'a grid': createHouseholdPageReader(GRID_FILTER),
      '档案-未上传': createHouseholdPageReader({ uploadStatus: ['未上传'] }),
      '随访-已上传': createHouseholdPageReader({ visitStatus: ['随访-已上传'] }),
      '随访-未上传 or 随访-上传失败': createHouseholdPageReader({
        visitStatus: ['随访-未上传', '随访-上传失败'],
      }),
      '随访-无数据': createHouseholdPageReader({ visitStatus: ['随访-无数据'] }),
      本月度需签约: createHouseholdPageReader({ renewal: '1' }),
      建档日期: createHouseholdPageReader({ createDate: NEARBY_DAY_RANGE }),
    },
  },
}

/**
 * Replaces the table's content. For 30,000 households it makes 60 calls, the last of which writes
 * rows 29,500 to 29,999. Building the rows in batches avoids holding the whole table in memory.
 */
async function fillTable({ table, rows, write }: MeasuredList): Promise<void> {
  await platform.sqlite.run(currentDatabase.name, `DELETE FROM ${table}`)
  for (let firstRow = 0; firstRow < rows; firstRow += BATCH_SIZE) {
    await addModel(
      table,
      Array.from({ length: BATCH_SIZE }, (_, row) => write(firstRow + row)),
    )
  }
}

/** Changes a row, so that the list reads the database again instead of returning its cached result. */
const clearListCache = (table: string) =>
  platform.sqlite.run(
    currentDatabase.name,
    `UPDATE ${table} SET reason = NULL WHERE rowid = (SELECT min(rowid) FROM ${table})`,
  )

/** Calls `read` and returns the SQL statements that it runs on the table. */
async function captureStatements(
  table: string,
  read: () => Promise<unknown>,
): Promise<[sql: string, values: readonly SqlInput[]][]> {
  // Replaces `platform.sqlite.query` for the duration of one read. The replacement is shared by
  // the whole page, so nothing else may query the database meanwhile, or its statements would be
  // recorded too.
  const { sqlite } = platform
  const { query } = sqlite
  const statements: [string, readonly SqlInput[]][] = []
  sqlite.query = (name, sql, values = []) => {
    // The comparison is case-sensitive, so a statement that names only `commonFollowUp` doesn't
    // count as one on `followUp`. Recorded or not, each statement still runs, because `read` needs
    // its result.
    if (sql.includes(table)) statements.push([sql, values])
    return query(name, sql, values)
  }
  // A cached result would run no statements, and the list returned here would be empty.
  await clearListCache(table)
  await read()
  sqlite.query = query
  return statements
}

/**
 * The change that clears the cache comes before the timer starts, so its cost isn't counted in
 * either variant.
 */
async function measureWithoutCache(table: string, work: () => Promise<unknown>): Promise<number> {
  await clearListCache(table)
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** Returns the medians of several rounds, in milliseconds. Both variants take turns. */
async function measureListRead(
  table: string,
  read: () => Promise<unknown>,
): Promise<{ sql: number; list: number }> {
  // Recorded once, before the rounds. Each round then repeats the same statements with the same
  // values, without the code that composed them.
  const statements = await captureStatements(table, read)
  const sqlTimes: number[] = []
  const listTimes: number[] = []
  for (let round = 0; round < MEASUREMENT_ROUNDS; round++) {
    // The statements are sent together, so this is the time until the last of them has answered,
    // not the sum of their times.
    sqlTimes.push(
      await measureWithoutCache(table, () =>
        Promise.all(statements.map(([sql, values]) => sqlModel(sql, values))),
      ),
    )
    listTimes.push(await measureWithoutCache(table, read))
  }
  return { sql: median(sqlTimes), list: median(listTimes) }
}

/**
 * Works strictly one after another, because parallel reads would slow each other down and mix up
 * the statements recorded by `captureStatements`. A table is filled once for all its filters. The
 * keys look like `200,000 visits, a grid`, and the report uses them as labels.
 */
export async function measureFirstPages(): Promise<Record<string, { sql: number; list: number }>> {
  const timesByListAndFilter: Record<string, { sql: number; list: number }> = {}
  for (const [name, list] of Object.entries(measuredLists)) {
    await fillTable(list)
    for (const [filterName, read] of Object.entries(list.reads))
      timesByListAndFilter[`${name}, ${filterName}`] = await measureListRead(list.table, read)
  }
  return timesByListAndFilter
}
