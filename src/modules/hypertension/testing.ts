/** Opens hypertension visits in a real database for unit tests. */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, vi } from 'vitest'
import { createApp, effectScope } from 'vue'
import { addModel, initTable, openDatabase, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import type { FormRecord } from '@/forms/types'
import { stackedPageKey } from '@/navigation/page'
import type { PageQuery } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { hypertensionCompletenessKeys } from '@/records/hypertension'
import { useAppStore } from '@/store/app'
import { useVisitPage } from '@/visits/page/use-visit-page'
import { hypertensionVisit } from './kind'

export const LI = { residentName: '李秀英', certNumId: '110119194803150123' }
export const ZHANG = { residentName: '张伟', certNumId: '110119196003150158' }
export const WANG = { residentName: '王梅', certNumId: '11010519491231002X' }

export const completeVisit = {
  ...Object.fromEntries(hypertensionCompletenessKeys.map((key) => [key, '1'])),
  ...{ systolicPress: '130', diastolicPress: '80', weight: '70', advDrugReac: 'n', flupDocId: 'D2' },
}
export const serverValues = {
  id: 'S1',
  visitId: 'V1',
  examNum: 'E1',
  versionNo: 3,
  inputter: '王',
  inputterId: 'W',
}

/** Li’s latest visit, which the server already has. */
export const latestVisit = {
  ...completeVisit,
  ...LI,
  ...serverValues,
  ...{ followupDate: '2024-02-01', nextFlupDate: '2024-05-01', infoNum: 'L1', photo: 'data:old' },
  ...{ reasonRef: '血压186/112', refHosp: '县医院', isRef: '1' },
  hyptensFollowUpCurdrugstatList: [{ medicineId: '88', drugName: '氨氯地平' }],
}

/** One is ahead of UTC and one behind it, because each reveals other mix-ups of local days and UTC days. */
export const TIME_ZONES = ['Asia/Shanghai', 'America/New_York']

/** The dates of a new visit in tests that call `useEarlierVisits`. */
export const NEW_VISIT_DATES = { followupDate: '2024-03-05', nextFlupDate: '2024-06-05' }

/** Opens an empty database before each test. The returned platform is always that of the current test. */
function useEmptyDatabase() {
  const testPlatform = {} as ReturnType<typeof installTestPlatform>
  beforeEach(async () => {
    Object.assign(testPlatform, installTestPlatform())
    setActivePinia(createPinia())
    await openDatabase()
    await initTable('followUp')
    await initTable('profile')
  })
  return testPlatform
}

/** Begins each test on the morning of 5 March 2024 in this time zone, with two earlier visits of Li. */
export function useEarlierVisits(zone: string) {
  beforeEach(() => {
    vi.stubEnv('TZ', zone)
    vi.useFakeTimers({ now: new Date(2024, 2, 5, 7), toFake: ['Date'] })
  })
  const testPlatform = useEmptyDatabase()
  beforeEach(async () => {
    useAppStore().userInfo = { doctorInfo: { name: '陈医生', doctorNo: 'D1' } }
    await addVisit(1, { ...latestVisit, followupDate: '2023-11-01' })
    await addVisit(2, latestVisit)
  })
  afterEach(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
  })
  return testPlatform
}

/** Begins each test with one visit of Li, which has no server identifier yet. Uses the real clock. */
export function useStoredVisit() {
  const testPlatform = useEmptyDatabase()
  beforeEach(() => addVisit(1, { ...latestVisit, id: '', visitId: '' }))
  return testPlatform
}

export const addVisit = (id: number, data: FormRecord, columns = {}) =>
  addModel('followUp', {
    ...{ id, type: 1, certNumId: String(data.certNumId), uploadStatus: '已上传', data: JSON.stringify(data) },
    followupDate: Date.parse(String(data.followupDate)),
    ...columns,
  })

export async function openPage(query: PageQuery) {
  const page: StackedPage = { key: 1, route: '', query, component: {}, hooks: [] }
  const app = createApp({}).provide(stackedPageKey, page)
  const visit = app.runWithContext(() => effectScope().run(() => useVisitPage(hypertensionVisit))!)
  for (const { show } of page.hooks) show?.()
  await vi.waitFor(() => expect(visit.loading.value).toBe(false))
  return { ...visit, app, record: visit.form.record }
}

/** Returns all visits, the last changed one at the end. */
export async function readRows() {
  const storedRows = await sqlModel<TableRow<'followUp'> & { data: string }>(
    'SELECT id, certNumId, nextFlupDate, uploadStatus, data FROM followUp ORDER BY lastTime, id',
  )
  return storedRows.map(({ data, ...columns }) => ({ ...columns, form: JSON.parse(data) as FormRecord }))
}
