/*
 * Reads visit lists from a test database and compares ids, order and counts with results worked
 * out by hand. The clock is set before any rows are stored, because the quarter filters depend on
 * the current date. The tests share their rows and rely on their order: added rows get a type of
 * their own, and the deletion comes last. Further checks cover the query plans and the choice of
 * visits for the upload.
 */
import { beforeAll, expect, it, vi } from 'vitest'
import { addModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { softDeleteModel } from '@/database/soft-delete'
import type { DayRange } from '@/lists/types'
import { hypertensionListConfig } from '@/modules/hypertension/list'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { recordKinds } from '@/records/kinds'
import { defaultVisitFilters, type VisitFilters } from './filters'
import { readVisits } from './read-visits'

/**
 * Without a zone in the text, the time is local, like the quarter bounds it is compared with.
 */
const toTime = (day: string, time = '08:00') => new Date(`${day}T${time}`).getTime()

const zhang = { certNumId: '11010519491231002X', residentName: '张三%' }
const li = { certNumId: '440524188001010014', residentName: '李四' }
const wang = { certNumId: '330106195203081234', residentName: '王五' }

/** The residents' latest visits are 2, 3 and 5. */
const visits = [
  {
    id: 1,
    ...zhang,
    followupDate: toTime('2026-01-10'),
    nextFlupDate: toTime('2026-04-10'),
    uploadStatus: '未上传',
  },
  { id: 2, ...zhang, followupDate: toTime('2026-04-01', '00:00'), nextFlupDate: '', uploadStatus: '已上传' },
  {
    id: 3,
    ...li,
    followupDate: toTime('2026-03-31', '23:59'),
    nextFlupDate: toTime('2026-06-30'),
    uploadStatus: '上传失败',
  },
  {
    id: 4,
    ...wang,
    followupDate: toTime('2025-05-15'),
    nextFlupDate: toTime('2025-08-15'),
    uploadStatus: '已上传',
  },
  {
    id: 5,
    ...wang,
    followupDate: toTime('2026-05-10'),
    nextFlupDate: toTime('2026-05-23'),
    uploadStatus: '未上传',
  },
]

beforeAll(async () => {
  // The current quarter starts on 1 April 2026: visit 2 lies on its first moment, visit 3 a minute
  // before. Only `Date` is faked, so real timers still serve asynchronous work.
  vi.useFakeTimers({ now: toTime('2026-05-15'), toFake: ['Date'] })
  installTestPlatform()
  await prepareDatabase()
  // The saved time equals the visit time, which gives the order 5, 2, 3, 1, 4. Only visit 3 lies
  // in grid 02 and has data that can't be parsed.
  await addModel(
    'followUp',
    visits.map((visit) => ({
      ...visit,
      type: 1,
      lastTime: visit.followupDate,
      divisionId: visit.id === 3 ? '02' : '01',
      data: visit.id === 3 ? 'unreadable' : '{"specPopClass":"05,06","addFollowUpTimes":[1,0,3,0]}',
    })),
  )
  // Both are later than visit 3 of the same resident and would replace it if the type or the
  // deletion mark were ignored.
  await addModel('followUp', [
    { id: 6, ...li, type: 2, followupDate: toTime('2026-05-11') },
    { id: 7, ...li, type: 1, followupDate: toTime('2026-05-12'), is_deleted: 1 },
  ])
})

const readVisitList = async (filters: Partial<VisitFilters>, page = { number: 1, size: 20 }) => {
  const { rows, total, listed } = await readVisits(
    recordKinds.hypertension,
    { ...defaultVisitFilters, ...filters },
    page,
  )
  return { ids: rows.map(({ id }) => id), total, listed }
}

// Visit 5 alone has its next date exactly 13 days later, from 10 to 23 May. The total can exceed
// the ids: '未上传' fits visits 1 and 5, but visit 1 isn't its resident's latest. With
// `quarterComplete` '2' and no upload status, the total equals the listed rows.
it.each<[what: string, filters: Partial<VisitFilters>, ids: number[], total: number]>([
  ['each resident’s latest visit, the one saved last first', {}, [5, 2, 3], 3],
  ['all visits', { checked: true }, [5, 2, 3, 1, 4], 5],
  ['a resident by part of the name', { searchText: '四' }, [3], 1],
  ['a name that contains a wildcard of SQL', { searchText: '三%' }, [2], 1],
  ['a resident by part of the ID number', { searchText: '1002x' }, [2], 1],
  ['a name by its percent sign alone', { searchText: '%' }, [2], 1],
  ['nothing for a quotation mark', { searchText: "' OR 1=1 --" }, [], 0],
  ['the visits of a grid', { divisionId: '02' }, [3], 1],
  [
    'visits with an upload status, and also counts earlier visits that have it',
    { uploadStatus: '未上传' },
    [5],
    2,
  ],
  ['visits followed by an additional one', { append: '1' }, [5], 1],
  [
    'visits followed by a regular one, but none without a next date',
    { append: '2', checked: true },
    [3, 1, 4],
    3,
  ],
  ['residents visited this quarter, from its first moment', { quarterComplete: '1' }, [5, 2], 2],
  ['residents not visited this quarter', { quarterComplete: '2', checked: true }, [3, 1, 4], 3],
  ['visits within a range of days', { followupDateRange: ['2026-03-01', '2026-03-31'] }, [3], 1],
  [
    'visits outside a range of days',
    { quarterComplete: '2', followupDateRange: ['2026-03-31', '2026-05-09'] },
    [5],
    1,
  ],
  [
    'nothing if only an earlier visit is unsent, but counts that one',
    { quarterComplete: '2', uploadStatus: '未上传' },
    [],
    1,
  ],
  ['visits by the day of the next one', { nextFlupDateRange: ['2026-05-23', '2026-05-23'] }, [5], 1],
  ['visits by the day on which they were saved', { lastTime: ['2026-04-01', '2026-05-09'] }, [2], 1],
  ['all visits if the range is invalid', { followupDateRange: ['', 'soon'] }, [5, 2, 3], 3],
])('finds %s', async (_, filters, ids, total) => {
  expect(await readVisitList(filters)).toEqual({ ids, total, listed: ids.length })
})

it('lists only the latest visit of each resident, ignoring the case of ID numbers, but all visits without an ID number', async () => {
  // Type 4 keeps these rows out of the hypertension lists that the other tests read.
  const visit = { type: 4, followupDate: toTime('2026-05-01'), lastTime: 1 }
  await addModel(
    'followUp',
    [
      ...[{ certNumId: '' }, { certNumId: '', followupDate: '' }, { certNumId: null }],
      ...[li, { ...li, followupDate: toTime('2026-04-01') }],
      ...[zhang, { certNumId: zhang.certNumId.toLowerCase(), followupDate: toTime('2026-04-01') }],
      { ...wang, followupDate: null },
    ].map((columns, i) => ({ id: 20 + i, ...visit, ...columns })),
  )
  const { rows, total, listed } = await readVisits(recordKinds.copd, defaultVisitFilters, {
    number: 1,
    size: 20,
  })
  // Ids count up from 20. Visits 24 and 26 are missing because their residents have a later visit,
  // 23 and 25.
  expect(rows.map(({ id }) => id).sort()).toEqual([20, 21, 22, 23, 25, 27])
  // The three rows without an ID number are listed singly, but together add only one to the total
  // of three numbered residents.
  expect({ total, listed }).toEqual({ total: 4, listed: 6 })
})

it('returns the requested page', async () => {
  expect(await readVisitList({ checked: true }, { number: 2, size: 2 })).toEqual({
    ids: [3, 1],
    total: 5,
    listed: 5,
  })
})

it('shows age, population classes and additional visits, and tolerates a damaged record', async () => {
  const { rows } = await readVisits(recordKinds.hypertension, defaultVisitFilters, { number: 1, size: 20 })
  // Visits 2 and 3 remain. In [1,0,3,0] the last positive count is the third, hence quarter 3 and
  // three stars. Unreadable data yields no counts: the index is -1, so the quarter is 0 and there
  // are no stars.
  expect(rows.slice(1)).toMatchObject([
    { age: 76, specClassIcons: ['高', '糖'], followupQuarter: 3, addFollowUpTimeShow: '★★★' },
    { specClassIcons: [], followupQuarter: 0, addFollowUpTimeShow: '' },
  ])
})

it('finds the rows of a page with database indexes alone, even if all filters are set', async () => {
  const query = vi.spyOn(platform.sqlite, 'query')
  const dayRange: DayRange = ['2026-05-01', '2026-05-31']
  // Numbers and booleans stay as they are, so `checked` remains false and the search for each
  // resident's latest visit is part of the plans.
  const toSelectedValue = (value: unknown) =>
    typeof value === 'string' ? '1' : Array.isArray(value) ? dayRange : value
  await readVisitList(
    Object.fromEntries(
      Object.entries(defaultVisitFilters).map(([field, value]) => [field, toSelectedValue(value)]),
    ),
  )
  const statements = query.mock.calls.filter(([, sql]) => sql.includes('followUp'))
  query.mockRestore()
  const queryPlanSteps = []
  for (const [, sql, values] of statements)
    queryPlanSteps.push(...(await sqlModel<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`, values)))
  const tableReads = queryPlanSteps
    .map(({ detail }) => detail)
    .filter((step) => /(SCAN|SEARCH) (followUp|newest)/.test(step))
  // Guards the pattern above: if it missed the table's reads, the next check would examine too few
  // steps.
  expect(tableReads.length).toBeGreaterThan(statements.length)
  expect(tableReads.filter((step) => !step.includes('COVERING INDEX'))).toEqual([
    'SEARCH followUp USING INTEGER PRIMARY KEY (rowid=?)',
  ])
})

it('accepts only complete hypertension visits for the upload', async () => {
  const { ticks } = hypertensionListConfig
  const { rows } = await readVisits(recordKinds.hypertension, defaultVisitFilters, { number: 1, size: 20 })
  const [row] = rows
  const completeRow = { ...row!, form: { compeleteRate: '100' } }
  // The stored form has no `compeleteRate`, which parses to NaN and is refused. The copy with
  // '100' passes.
  expect([row!, completeRow].map((visitRow) => ticks?.accepts?.(visitRow))).toEqual([false, true])
})

it('updates the cached list after a visit is deleted', async () => {
  await softDeleteModel('followUp', 'id = ?', undefined, [5])
  // These filters were read before, so a stale cache would still show visit 5. Without it, visit 4
  // becomes that resident's latest and sorts last by saved time.
  expect(await readVisitList({})).toEqual({ ids: [2, 3, 4], total: 3, listed: 3 })
})
