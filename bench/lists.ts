/** The first pages of the longest lists, whatever is asked: their statements alone, and as the lists read them. */
import dayjs from 'dayjs'
import { addModel, sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { readDayCounts } from '@/lists/filters/day-counts'
import { readQuarterCounts } from '@/lists/filters/quarter-counts'
import { defaultArchiveFilters, readArchives } from '@/modules/archive/list-rows'
import { constitutionList } from '@/modules/constitution/list'
import { defaultHouseholdFilters, readHouseholds } from '@/modules/household/list-rows'
import { platform, type SqlInput } from '@/platform'
import { recordKinds } from '@/records/kinds'
import type { VisitRecordKind, VisitTable } from '@/visits/kind'
import { defaultVisitFilters } from '@/visits/list/filters'
import { readVisits } from '@/visits/list/read-visits'
import { median } from './middle'

const RESIDENTS = 5_000
const VISITS = 40
const CHUNK = 500
const QUARTER_MS = 91 * 86_400_000
const ROUNDS = 7

const NOW = Date.now()
const TEXT = '一般情况良好，按时服药。'.repeat(60)

const idNumber = (person: number) => `330106195203${String(person).padStart(6, '0')}`
const grid = (row: number) => `4399210010${row % 12}`
const resident = (person: number) => ({
  residentName: `王秀英${person}`,
  certNumId: idNumber(person),
  is_deleted: 0,
})

/** Everybody's earliest visit comes first. */
const visitIn = (table: VisitTable) => (row: number) => {
  const person = row % RESIDENTS
  const quartersAgo = VISITS - Math.floor(row / RESIDENTS)
  // Spread over a quarter, so that some have had their visit of the current one.
  const followupDate = NOW - quartersAgo * QUARTER_MS + Math.floor((person / RESIDENTS) * QUARTER_MS)
  return {
    ...resident(person),
    followupDate,
    nextFlupDate: followupDate + QUARTER_MS,
    lastTime: followupDate,
    compeleteRate: '100',
    uploadStatus: quartersAgo === 1 && person % 50 === 0 ? '未上传' : '已上传',
    divisionId: grid(person),
    ...(table === 'followUp' && { type: 1 }),
    data: JSON.stringify({ specPopClass: '05', text: TEXT }),
  }
}

const archive = (row: number) => ({
  ...resident(row),
  lastTime: 1_700_000_000_000 + row * 60_000,
  compeleteRate: row % 10 ? '100.00' : '87',
  uploadStatus: '已上传',
  specPopClass: row % 4 ? '' : '02,05',
  divisionId: grid(row),
  data: JSON.stringify({ phoneNum: '', text: TEXT }),
})

function constitution(row: number) {
  const examDateTamp = 1_700_000_000_000 + row * 60_000
  return {
    ...resident(row),
    assesTime: dayjs(examDateTamp).format('YYYY-MM-DD'),
    examDateTamp,
    bodyType: '平和质',
    statusName: row % 50 ? '已上传' : '未上传',
    healthineseMedicineResultList: TEXT,
  }
}

/** Of the visited residents, and of many who were never visited. */
function household(row: number) {
  const familyMemberList = [0, 1, 2].map((member) => ({
    residentName: `王秀英${member}`,
    certNumId: idNumber(row * 3 + member),
    relationship: '99',
  }))
  return {
    headResidentName: '王秀英0',
    headCertNum: familyMemberList[0]!.certNumId,
    familyMembers: '王秀英0@02，王秀英1@99，王秀英2@99',
    createDate: 1_700_000_000_000 + row * 60_000,
    uploadStatus: '已上传',
    divisionId: grid(row),
    is_deleted: 0,
    data: JSON.stringify({ familyMemberList, remark: TEXT }),
  }
}

const FIRST_PAGE = { number: 1, size: 20 }

interface MeasuredList {
  table: string
  rows: number
  /** What stands in each of them. */
  write: (row: number) => Record<string, unknown>
  /** By what is asked of it. */
  reads: Readonly<Record<string, () => Promise<unknown>>>
}

const readArchivePage = (asked: Partial<typeof defaultArchiveFilters>) => () =>
  readArchives({ ...defaultArchiveFilters, ...asked }, FIRST_PAGE)
const readHouseholdPage = (asked: Partial<typeof defaultHouseholdFilters>) => () =>
  readHouseholds({ ...defaultHouseholdFilters, ...asked }, FIRST_PAGE)

const readConstitutionPage = (asked: Partial<typeof constitutionList.filters>) => () =>
  constitutionList.load({ ...constitutionList.filters, ...asked }, FIRST_PAGE)

/** Nobody has it, so that all are looked through. */
const NAME = { searchText: '张秀英' }
const ID_NUMBER = { searchText: '3301061952' }
const GRID = { divisionId: '43992100103' }
const AROUND_TODAY = [-20, 20].map((days) => dayjs().add(days, 'day').format('YYYY-MM-DD'))

/** Every filter of the list, and what two of them count for their choices. */
function visitReads(source: VisitRecordKind): MeasuredList['reads'] {
  const ask = (asked: Partial<typeof defaultVisitFilters>) => () =>
    readVisits(source, { ...defaultVisitFilters, ...asked }, FIRST_PAGE)
  const counted = { tableName: source.table, type: source.type }
  return {
    'no filter': ask({}),
    'part of a name': ask(NAME),
    'part of an ID number': ask(ID_NUMBER),
    'a grid': ask(GRID),
    未上传: ask({ uploadStatus: '未上传' }),
    追加随访: ask({ append: '1' }),
    '已随访-本季度': ask({ quarterComplete: '1' }),
    '未随访-本季度': ask({ quarterComplete: '2' }),
    下次随访: ask({ nextFlupDateRange: AROUND_TODAY }),
    保存时间: ask({ lastTime: AROUND_TODAY }),
    随访时间: ask({ followupDateRange: AROUND_TODAY }),
    查看历史: ask({ checked: true }),
    'counts by quarter': () => readQuarterCounts(counted, ''),
    'counts by day': () => readDayCounts(counted, 'nextFlupDate', ''),
  }
}

const lists: Readonly<Record<string, MeasuredList>> = {
  '200,000 visits': {
    table: 'followUp',
    rows: RESIDENTS * VISITS,
    write: visitIn('followUp'),
    reads: visitReads(recordKinds.hypertension),
  },
  '200,000 general visits': {
    table: 'commonFollowUp',
    rows: RESIDENTS * VISITS,
    write: visitIn('commonFollowUp'),
    reads: visitReads(recordKinds.general),
  },
  '100,000 archives': {
    table: 'profile',
    rows: 100_000,
    write: archive,
    reads: {
      'no filter': readArchivePage({}),
      'part of a name': readArchivePage(NAME),
      'part of an ID number': readArchivePage(ID_NUMBER),
      'a grid': readArchivePage(GRID),
      未上传: readArchivePage({ uploadStatus: '未上传' }),
      高血压或糖尿病: readArchivePage({ specPopClass: '3' }),
      缺项: readArchivePage({ ziliaoStatus: '2' }),
    },
  },
  '100,000 constitution records': {
    table: 'chineseMedicine',
    rows: 100_000,
    write: constitution,
    reads: {
      'no filter': readConstitutionPage({}),
      'part of a name': readConstitutionPage(NAME),
      'part of an ID number': readConstitutionPage(ID_NUMBER),
      未上传: readConstitutionPage({ uploadStatus: '未上传' }),
      体检日期: readConstitutionPage({ examDateTamp: ['2023-12-01', '2023-12-02'] }),
    },
  },
  '30,000 households': {
    table: 'familyFile',
    rows: 30_000,
    write: household,
    reads: {
      'no filter': readHouseholdPage({}),
      'part of a name': readHouseholdPage(NAME),
      'part of an ID number': readHouseholdPage(ID_NUMBER),
      'a grid': readHouseholdPage(GRID),
      '档案-未上传': readHouseholdPage({ uploadStatus: ['未上传'] }),
      '随访-已上传': readHouseholdPage({ visitStatus: ['随访-已上传'] }),
      '随访-未上传 or 随访-上传失败': readHouseholdPage({ visitStatus: ['随访-未上传', '随访-上传失败'] }),
      '随访-无数据': readHouseholdPage({ visitStatus: ['随访-无数据'] }),
      本月度需签约: readHouseholdPage({ renewal: '1' }),
      建档日期: readHouseholdPage({ createDate: AROUND_TODAY }),
    },
  },
}

async function fill({ table, rows, write }: MeasuredList): Promise<void> {
  await platform.sqlite.run(currentDatabase.name, `DELETE FROM ${table}`)
  for (let first = 0; first < rows; first += CHUNK) {
    await addModel(
      table,
      Array.from({ length: CHUNK }, (_, row) => write(first + row)),
    )
  }
}

/** Without a write in between, the list would answer from memory. */
const touch = (table: string) =>
  platform.sqlite.run(
    currentDatabase.name,
    `UPDATE ${table} SET reason = NULL WHERE rowid = (SELECT min(rowid) FROM ${table})`,
  )

/** What the list asks the database for. */
async function recordStatements(
  table: string,
  read: () => Promise<unknown>,
): Promise<[sql: string, values: readonly SqlInput[]][]> {
  const { sqlite } = platform
  const { query } = sqlite
  const statements: [string, readonly SqlInput[]][] = []
  sqlite.query = (name, sql, values = []) => {
    if (sql.includes(table)) statements.push([sql, values])
    return query(name, sql, values)
  }
  await touch(table)
  await read()
  sqlite.query = query
  return statements
}

async function time(table: string, work: () => Promise<unknown>): Promise<number> {
  await touch(table)
  const start = performance.now()
  await work()
  return performance.now() - start
}

/** In milliseconds, the middle one of several rounds in turn. */
async function measure(table: string, read: () => Promise<unknown>): Promise<{ bare: number; list: number }> {
  const statements = await recordStatements(table, read)
  const bare: number[] = []
  const list: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await time(table, () => Promise.all(statements.map(([sql, values]) => sqlModel(sql, values)))))
    list.push(await time(table, read))
  }
  return { bare: median(bare), list: median(list) }
}

export async function measureFirstPages(): Promise<Record<string, { bare: number; list: number }>> {
  const times: Record<string, { bare: number; list: number }> = {}
  for (const [name, list] of Object.entries(lists)) {
    await fill(list)
    for (const [asked, read] of Object.entries(list.reads))
      times[`${name}, ${asked}`] = await measure(list.table, read)
  }
  return times
}
