/** A visit from its opening to its row in the database, and how one visit could harm another. */

import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createApp, effectScope, nextTick } from 'vue'
import { today } from '@/common/dates'
import { setCachedConfig } from '@/config/cache'
import { addModel, editModel, findModel, initTable, openDatabase, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { markSpecialArchivesSent, readSpecialArchives } from '@/database/special-archives'
import { readInterruptedForms } from '@/forms/interrupted'
import { usePressureReadings } from '@/forms/measured/device-readings'
import { describeValueOrigin } from '@/forms/natures'
import { type FormRecord, findField } from '@/forms/types'
import { stackedPageKey } from '@/navigation/page'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { type PageQuery, platform } from '@/platform'
import type { StackedPage } from '@/platform/browser/navigation'
import { installTestPlatform } from '@/platform/testing'
import { hypertensionCompletenessKeys } from '@/records/hypertension'
import { useAppStore } from '@/store/app'
import { saveUploadAttempts } from '@/sync/unanswered'
import { residentFields } from '@/visits/form/resident-fields'
import { useVisitPage } from '@/visits/page/use-visit-page'
import { hypertensionVisit } from './kind'

const LI = { residentName: '李秀英', certNumId: '110119194803150123' }
const ZHANG = { residentName: '张伟', certNumId: '110119196003150158' }

const LADY_X = { residentName: '王梅', certNumId: '11010519491231002X' }

/** Whom the archive has in another village since, with one more disease. */
const MOVED = { currentAdd: '西岭村3组', divisionId: 'g2', specPopClass: '05,06' }

const complete = {
  ...Object.fromEntries(hypertensionCompletenessKeys.map((key) => [key, '1'])),
  ...{ systolicPress: '130', diastolicPress: '80', weight: '70', advDrugReac: 'n', flupDocId: 'D2' },
}
const fromServer = { id: 'S1', visitId: 'V1', examNum: 'E1', versionNo: 3, inputter: '王', inputterId: 'W' }

/** Li's last visit, uploaded. */
const lastVisit = {
  ...complete,
  ...LI,
  ...fromServer,
  ...{ followupDate: '2024-02-01', nextFlupDate: '2024-05-01', infoNum: 'L1', photo: 'data:old' },
  ...{ reasonRef: '血压186/112', refHosp: '县医院', isRef: '1' },
  hyptensFollowUpCurdrugstatList: [{ medicineId: '88', drugName: '氨氯地平' }],
}

let feedback: ReturnType<typeof installTestPlatform>['feedback']
const scope = effectScope()

const addVisit = (id: number, data: FormRecord, columns = {}) =>
  addModel('followUp', {
    ...{ id, type: 1, certNumId: String(data.certNumId), uploadStatus: '已上传', data: JSON.stringify(data) },
    followupDate: Date.parse(String(data.followupDate)),
    ...columns,
  })

async function open(query: PageQuery) {
  const page: StackedPage = { key: 1, route: '', query, component: {}, hooks: [] }
  const app = createApp({}).provide(stackedPageKey, page)
  const visit = app.runWithContext(() => scope.run(() => useVisitPage(hypertensionVisit))!)
  for (const { show } of page.hooks) show?.()
  await vi.waitFor(() => expect(visit.loading.value).toBe(false))
  return { ...visit, app, record: visit.form.record }
}

/** Opens a visit that takes what the monitor measures. */
async function openWithMonitor(query: PageQuery) {
  platform.navigation.pages = () => [{ key: 1, route: '', query: {} }]
  const visit = await open(query)
  const keys = { highPressure: 'systolicPress', heart: 'rate' }
  visit.app.runWithContext(() => scope.run(() => usePressureReadings(visit.form, keys)))
  return visit
}

function measure(highPressure: number, startedAt = Date.now(), measuredAt = Date.now()): void {
  const times = { startedAt, measuredAt }
  const device = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666', ...times } as const
  platform.events.emit('getBleValue', { data: { ...device, highPressure, lowPressure: 90, issues: [] } })
}

async function rows() {
  const found = await sqlModel<TableRow<'followUp'> & { data: string }>(
    'SELECT id, certNumId, nextFlupDate, uploadStatus, data FROM followUp ORDER BY lastTime, id',
  )
  return found.map(({ data, ...columns }) => ({ ...columns, form: JSON.parse(data) as FormRecord }))
}

describe.each(['Asia/Shanghai', 'America/New_York'])('in %s', (zone) => {
  beforeEach(async () => {
    vi.stubEnv('TZ', zone)
    vi.useFakeTimers({ now: new Date(2024, 2, 5, 7), toFake: ['Date'] })
    feedback = installTestPlatform().feedback
    setActivePinia(createPinia())
    useAppStore().userInfo = { doctorInfo: { name: '陈医生', doctorNo: 'D1' } }
    await openDatabase()
    await initTable('followUp')
    await initTable('profile')
    await addVisit(1, { ...lastVisit, followupDate: '2023-11-01' })
    await addVisit(2, lastVisit)
  })
  afterEach(() => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
  })

  const TODAY = { followupDate: '2024-03-05', nextFlupDate: '2024-06-05' }
  const glucoseVisit = (data: object) => ({ type: 'switch', data: { ...LI, currentWeight: '66', ...data } })

  it.each<[what: string, query: PageQuery, isEditing: boolean, record: FormRecord]>([
    ['a stored visit', { type: 'edit', id: 2 }, true, lastVisit],
    [
      'a copy of a visit',
      { type: 'create', id: 2 },
      false,
      {
        ...TODAY,
        ...{ systolicPress: '', weight: '70', photo: '', flupDocId: 'D2', flupDoc: '陈秀兰' },
        ...{ reasonRef: '', refHosp: '', isRef: '' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '氨氯地平' }],
      },
    ],
    ['the last visit of a resident', { type: 'create', ...LI }, false, { ...TODAY, ...LI, weight: '70' }],
    ['a resident without visits', { type: 'create', ...ZHANG }, false, { ...ZHANG, followupDate: '' }],
    ['nothing', {}, false, { ...TODAY, certNumId: '', flupDocId: 'D1' }],
    [
      'a diabetes visit on the day of a stored one',
      glucoseVisit({ followupDate: '2024-02-01' }),
      true,
      { followupDate: '2024-02-01', systolicPress: '130', weight: '66', photo: 'data:old' },
    ],
    [
      'a diabetes visit on another day',
      glucoseVisit({ followupDate: '2024-02-02', bloodPressure: '150', height: '165' }),
      false,
      {
        ...{ followupDate: '2024-02-02', nextFlupDate: '2024-05-02' },
        ...{ systolicPress: '150', weight: '66', bodyMassIndex: '24.24' },
      },
    ],
    [
      'what a general visit has just measured',
      {
        ...glucoseVisit({
          followupDate: '2024-03-05',
          systolicPressure: '151',
          heartRate: '88',
          weight: '66',
        }),
        kind: 'general',
      },
      false,
      {
        ...TODAY,
        systolicPress: '151',
        diastolicPress: '',
        rate: '88',
        weight: '66',
        checkDate: '2024-03-05',
      },
    ],
    [
      'no weight that the other visit had from before the last one of this kind',
      {
        ...glucoseVisit({ followupDate: '2024-03-05' }),
        origins: { currentWeight: { text: '1月5日', day: '2024-01-05' } },
      },
      false,
      { ...TODAY, weight: '70' },
    ],
    [
      'how, by whom and after which reaction the resident was met for the other disease',
      {
        ...glucoseVisit({
          ...{ followupDate: '2024-03-05', followupMeth: '3', flupDocId: 'D7', flupDoc: '李医生' },
          ...{ adverseReactions: '2', advDrugReacDescr: '干咳' },
        }),
        origins: { followupMeth: { text: '1月5日', day: '2024-01-05' } },
      },
      false,
      { followupMeth: '3', flupDocId: 'D7', flupDoc: '李医生', advDrugReac: 'y', advDrugReacDescr: '干咳' },
    ],
    [
      'who has met the resident for this one on that day',
      glucoseVisit({ followupDate: '2024-02-01', followupMeth: '3', flupDocId: 'D7', flupDoc: '李医生' }),
      true,
      { followupMeth: '1', flupDocId: 'D2' },
    ],
    ['a visit without a date', glucoseVisit({}), false, { ...TODAY, systolicPress: '', weight: '66' }],
    [
      'a diabetes visit of a resident without others',
      {
        type: 'switch',
        // Not met on that day.
        data: JSON.stringify({
          ...ZHANG,
          followupDate: '2024-02-02',
          flupDocId: 'D3',
          visitEffect: '2',
          noVisitReason: '3',
        }),
      },
      false,
      { ...TODAY, ...ZHANG, flupDocId: 'D3', flupDoc: '', visitEffect: '', noVisitReason: '' },
    ],
  ])('begins with %s', async (_what, query, isEditing, record) => {
    setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
    const visit = await open(query)
    expect(visit.record).toMatchObject(record)
    expect(visit.isEditing.value).toBe(isEditing)
  })

  it.each([
    ['150', '2'],
    ['', ''],
  ])('judges a pressure of "%s" from a diabetes visit itself, also for a newcomer', async (pressure, own) => {
    const limits = { value: true, systolicPress: 140, diastolicPress: 90 }
    useAppStore().toSetOptions({ followupClass: limits })
    const data = { ...ZHANG, followupDate: '2024-03-05', bloodPressure: pressure, followupClass: '1' }
    const { record } = await open({ type: 'switch', data, kind: 'diabetes' })
    expect(record.followupClass).toBe(own)
  })

  const MET = { visitEffect: '1', followupMeth: '2', flupDocId: 'D7', flupDoc: '' }
  const MISSED = { visitEffect: '2', noVisitReason: '4', followupMeth: '3' }
  const ENDED = { ...MISSED, visitEffect: '3' }
  it.each<[what: string, other: FormRecord, stored: FormRecord, kind: string, record: FormRecord]>([
    ['was missed for this one', MET, MISSED, 'diabetes', { ...MET, noVisitReason: '', hyptensSymptoms: '1' }],
    ['isn’t looked after any more for this one', MET, ENDED, 'diabetes', ENDED],
    ['was met for this one', MISSED, MET, 'diabetes', MET],
    [
      'was missed for this one, and examined in a visit that says no outcome',
      { heartRate: '88' },
      MISSED,
      'general',
      { visitEffect: '', noVisitReason: '', followupMeth: '1', rate: '88' },
    ],
  ])(
    'joins the visit for another disease to that of somebody who %s',
    async (...[, other, own, kind, record]) => {
      await addVisit(3, { ...lastVisit, ...TODAY, hyptensSymptoms: '', ...own })
      const query = glucoseVisit({ followupDate: '2024-03-05', ...other })
      const origins = { visitEffect: { text: '', day: '2024-01-05' } }
      expect((await open({ ...query, kind, origins: own === MISSED ? origins : {} })).record).toMatchObject(
        record,
      )
    },
  )

  it('lists the drugs for both diseases, but for one that was stopped in the other visit', async () => {
    useAppStore().toSetOptions({ syncDrugstat: true })
    const drugs = (list: string, ...names: string[]) => ({ [list]: names.map((drugName) => ({ drugName })) })
    const [ofThis, ofOther] = ['hyptensFollowUpCurdrugstatList', 'diabatesFollowUpCurdrugstatList'] as const
    const earlier = { ...LI, followupDate: '2024-02-03' }
    await addVisit(3, { ...earlier, ...drugs(ofOther, '甘精胰岛素', '阿司匹林') }, { type: 2 })
    await addVisit(4, { ...earlier, ...drugs(ofThis, '氨氯地平', '阿司匹林') })
    const data = { ...LI, followupDate: '2024-03-05', ...drugs(ofOther, '甘精胰岛素') }
    const { record } = await open({ type: 'switch', data, kind: 'diabetes' })
    expect(record).toMatchObject(drugs(ofThis, '甘精胰岛素', '氨氯地平'))
  })

  it('stores what a visit of another kind has brought, though nothing was typed', async () => {
    const visit = await open(glucoseVisit({ followupDate: '2024-02-01' }))
    await visit.save()
    expect((await rows())[1]!.form.weight).toBe('66')
  })

  it('makes a row of its own for a copy, and changes that one from then on', async () => {
    const visit = await open({ type: 'create', id: 2 })
    Object.assign(visit.record, { systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    visit.record.systolicPress = '138'
    await visit.save()

    const [first, last, added, ...others] = await rows()
    expect(others).toEqual([])
    expect([first!.id, last!.form]).toEqual([1, lastVisit])
    const nextFlupDate = Date.parse(TODAY.nextFlupDate)
    expect(added).toMatchObject({ certNumId: LI.certNumId, nextFlupDate, uploadStatus: '未上传' })
    expect(added!.form).toMatchObject({ ...TODAY, systolicPress: '138', id: '', visitId: '', examNum: '' })
  })

  it('adds to the visit that the resident already has on that day, and takes nothing from it', async () => {
    const drugs = [
      { medicineId: '88', drugName: '氨氯地平', drugFreq: '1' },
      { medicineId: '89', drugName: '缬沙坦' },
    ]
    const morning = {
      ...lastVisit,
      ...LADY_X,
      ...TODAY,
      waistline: '80',
      hyptensFollowUpCurdrugstatList: drugs,
    }
    await addVisit(3, morning)
    const visit = await open({})
    const copied = [{ drugName: '氨氯地平', drugFreq: '2' }, { drugName: '阿司匹林' }]
    visit.form.fill({
      ...complete,
      ...LADY_X,
      certNumId: LADY_X.certNumId.toLowerCase(),
      systolicPress: '142',
    })
    visit.form.fill({ ...TODAY, hyptensFollowUpCurdrugstatList: copied })
    await visit.save()

    const merged = (await rows()).at(-1)!
    expect(merged).toMatchObject({ id: 3, uploadStatus: '未上传' })
    expect(merged.form).toMatchObject({
      ...fromServer,
      systolicPress: '142',
      waistline: '80',
      photo: 'data:old',
    })
    expect(merged.form).toMatchObject({
      hyptensFollowUpCurdrugstatList: [{ ...drugs[0], drugFreq: '2' }, { drugName: '阿司匹林' }, drugs[1]],
      removeMedicineRecordIds: '',
    })
    expect(feedback.toasts).toEqual(['当日已有随访记录，已更新'])

    // From now on the whole visit is on the screen, and what the doctor takes out is gone.
    expect(visit.record).toEqual(merged.form)
    visit.form.fill({ hyptensFollowUpCurdrugstatList: [], waistline: '' })
    await visit.save()
    expect((await rows()).at(-1)!.form).toMatchObject({
      ...{ waistline: '', hyptensFollowUpCurdrugstatList: [], removeMedicineRecordIds: '88,89,' },
    })
  })

  it('adds to the visit of that day nothing with which the second one began', async () => {
    const known = { weight: '72', nextFlupDate: '2024-03-18', flupDocId: 'D9', visitEffect: '' }
    await addVisit(3, {
      ...{ ...lastVisit, ...TODAY, ...known, hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }] },
    })
    const visit = await open({ type: 'create', id: 2 })
    expect(visit.form.origins).toMatchObject({ weight: { text: '2月1日' }, flupDocId: { text: '' } })
    visit.form.fill({ systolicPress: '142', diastolicPress: '88', rate: '1' })
    await visit.save()
    expect((await rows()).at(-1)).toMatchObject({
      id: 3,
      form: {
        ...{ ...known, visitEffect: '1', systolicPress: '142' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    })
  })

  it.each<[what: string, morning: FormRecord, entered: FormRecord, stored: FormRecord]>([
    [
      'its weight beside a new target',
      { weight: '99', followupClass: '1' },
      { targetWeight: '65', systolicPress: '131', diastolicPress: '81' },
      { weight: '99', targetWeight: '65', followupClass: '2' },
    ],
    [
      'no class that was true of another pressure, nor the next date that went with it',
      { followupClass: '1', nextFlupDate: '2024-06-05' },
      { systolicPress: '168', diastolicPress: '101' },
      { systolicPress: '168', followupClass: '2', nextFlupDate: '2024-03-18' },
    ],
    [
      'the next date that was agreed upon for the same class',
      { followupClass: '2', nextFlupDate: '2024-03-12' },
      { systolicPress: '168', diastolicPress: '101' },
      { followupClass: '2', nextFlupDate: '2024-03-12' },
    ],
    [
      'neither how nor why the resident was missed in the morning, nor when to try again',
      { visitEffect: '2', noVisitReason: '4', followupMeth: '3', nextFlupDate: '2024-03-12' },
      { systolicPress: '131', diastolicPress: '81' },
      { visitEffect: '1', noVisitReason: '', followupMeth: '1', nextFlupDate: '2024-03-18' },
    ],
    [
      'no reason for drugs left out that are taken regularly by now',
      { medicCompli: '2', medicineNot: '4' },
      { medicCompli: '1' },
      { medicCompli: '1', medicineNot: '' },
    ],
    [
      'a reason for that with the answer beside which it was chosen',
      { medicCompli: '1' },
      { medicineNot: '4' },
      { medicCompli: '2', medicineNot: '4' },
    ],
    [
      'without a next one when nobody is looked after any more',
      {},
      { visitEffect: '3', nextFlupDate: '' },
      { visitEffect: '3', nextFlupDate: '', weight: '70' },
    ],
  ])('leaves the visit of that day %s', async (_, morning, entered, stored) => {
    useAppStore().setOptions = { isAutoAddVisit: true }
    const last = { followupClass: '2', weight: '84', medicCompli: '2', medicineNot: '1' }
    await addVisit(3, { ...lastVisit, ...last })
    await addVisit(4, { ...lastVisit, ...TODAY, ...morning })
    const { form, save } = await open({ type: 'create', id: 3 })
    expect(form.record).toMatchObject({ followupClass: '2', nextFlupDate: '2024-03-18' })
    form.fill({ systolicPress: '130', diastolicPress: '80' })
    form.fill(entered)
    await save()
    expect((await rows()).at(-1)).toMatchObject({ id: 4, form: stored })
  })

  it('stores nothing as measured or told of whoever was missed, nor begins the next visit with that', async () => {
    const { form, save } = await open({ type: 'create', id: 2 })
    expect(form.record).toMatchObject({ weight: '70', height: '1' })
    form.fill({ visitEffect: '2', followupMeth: '3', rate: '70' })
    await save()
    expect((await rows()).at(-1)!.form).toMatchObject({
      weight: '',
      followupClass: '',
      hyptensSymptoms: '',
      followupMeth: '3',
      height: '1',
      rate: '70',
    })
    expect(form.record.weight).toBe('')

    vi.setSystemTime(new Date(2024, 3, 5, 7))
    const next = await open({ type: 'create', ...LI })
    expect(next.record).toMatchObject({ weight: '70', hyptensSymptoms: '1', followupMeth: '1', rate: '70' })
    expect(next.form.origins).toMatchObject({
      ...{ weight: { text: '2月1日' }, hyptensSymptoms: { text: '2月1日' }, rate: { text: '3月5日' } },
    })
  })

  it.each<[what: string, otherSigns: string, checkDate: string | null, settings: object, days: string[]]>([
    ['the finding and its day', '心电图', '2024-01-05', {}, ['2024-01-05', '2024-01-05']],
    ['that there was none', '无', '2024-01-05', {}, ['2024-03-05', '2024-04-05']],
    ['no day that nobody knows', '心电图', null, {}, ['', '']],
    ['no day that is hidden', '心电图', '2024-01-05', { heightVisit: { checkDate: true } }, ['', '']],
  ])('begins with %s, also after a missed visit', async (_, otherSigns, checkDate, settings, days) => {
    useAppStore().setOptions = settings
    await addVisit(3, { ...lastVisit, followupDate: '2024-02-03', otherSigns, checkDate })
    const { record, form, save } = await open({ type: 'create', ...LI })
    expect(record).toMatchObject({ otherSigns, checkDate: days[0] })
    form.fill({ visitEffect: '2' })
    await save()
    // What says its own day was told then.
    const isDated = days[0] === checkDate
    expect((await rows()).at(-1)!.form.otherSigns).toBe(isDated ? otherSigns : '')
    vi.setSystemTime(new Date(2024, 3, 5, 7))
    const next = await open({ type: 'create', ...LI })
    expect(next.record).toMatchObject({ otherSigns, checkDate: days[1] })
  })

  it.each([
    ['came along', '胸片', '2024-01-05', TODAY.followupDate],
    ['was typed', '胸片', '2024-01-20', '2024-01-20'],
    ['was typed, and is that of an earlier one', '眼底出血', '2024-01-05', '2024-01-05'],
  ])('has another finding where the day of the first %s', async (_, otherSigns, checkDate, day) => {
    const earlier = { otherSigns: '胸片', checkDate: '2024-01-05', followupDate: '2024-02-03' }
    await addVisit(3, { ...lastVisit, ...earlier })
    await addVisit(4, { ...lastVisit, ...TODAY, otherSigns, checkDate })
    const ways = [{ type: 'edit', id: 4 }, { type: 'create', ...LI }, glucoseVisit(TODAY)]
    for (const query of ways) {
      const { form, save } = await open(query)
      form.fill({ systolicPress: '142', diastolicPress: '88' })
      await save()
      form.set(findField(form.definition, 'otherSigns')!.field, 'otherSigns', '心电图：房颤', 'input')
      expect(form.record).toMatchObject({ followupDate: TODAY.followupDate, checkDate: day })
    }
  })

  it('leaves the pressure of that day its class when both are taken over from an earlier visit', async () => {
    const high = { systolicPress: '168', diastolicPress: '101', followupClass: '2' }
    await addVisit(3, { ...lastVisit, ...TODAY, ...high })
    const { form, save } = await open({ type: 'create', id: 2 })
    const old = { systolicPress: '130', diastolicPress: '80', followupClass: '3' }
    const from = { text: '1月5日', day: '2024-01-05' }
    form.fill(old, Object.fromEntries(Object.keys(old).map((key) => [key, from])))
    await save()
    expect((await rows()).at(-1)).toMatchObject({ id: 3, form: high })
  })

  it('leaves a visit its dates when another one is entered later for the same day', async () => {
    const dates = { followupDate: '2024-03-01', nextFlupDate: '2024-03-14', checkDate: '2024-02-27' }
    await addVisit(3, { ...lastVisit, ...dates })
    const { form, save } = await open({ type: 'create', id: 2 })
    form.set(findField(form.definition, 'followupDate')!.field, 'followupDate', '2024-03-01', 'change')
    expect(form.record).toMatchObject({ nextFlupDate: '2024-06-01', checkDate: '2024-03-01' })
    form.fill({ systolicPress: '142', diastolicPress: '88' })
    await save()
    expect((await rows()).at(-1)).toMatchObject({ id: 3, form: { ...dates, systolicPress: '142' } })
  })

  it.each([
    { type: 'edit', id: 9 },
    { type: 'create', id: 9 },
    { type: 'create', ...ZHANG },
  ])('takes the place of the first visit that was due, opened by %o', async (query) => {
    const due = { ...ZHANG, flupDocId: 'D3', specPopClass: '05', firstFollowUp: true }
    const columns = { uploadStatus: '未上传', followupDate: null, nextFlupDate: Date.parse('2024-03-01') }
    await addVisit(9, due, columns)
    // The archive had another disease when it was made.
    await addModel('profile', { ...ZHANG, id: 1, specPopClass: '06' })
    const visit = await open(query)
    expect(visit.record).toMatchObject({ ...TODAY, ...ZHANG, flupDocId: 'D3', checkDate: '2024-03-05' })
    expect(visit.isEditing.value).toBe(false)
    expect(visit.history.visits.value).toEqual([])
    visit.form.fill({ ...complete, ...TODAY, ...ZHANG })
    await visit.save()
    const stored = await findModel<{ data: string }>('followUp', 'certNumId = ?', [ZHANG.certNumId])
    expect(stored).toMatchObject([{ followupDate: Date.parse('2024-03-05'), uploadStatus: '未上传' }])
    const made = JSON.parse(stored[0]!.data)
    expect([made.specPopClass, made.firstFollowUp]).toEqual(['06', undefined])
    expect(readSpecialArchives('gxyMindList')).toMatchObject([ZHANG])
  })

  it('opens a visit that the server has without a day as itself', async () => {
    const known = { ...ZHANG, id: 'S9', firstFollowUp: true, followupDate: null }
    await addVisit(9, known, { itemId: 'S9', followupDate: null })
    expect((await open({ type: 'edit', id: 9 })).isEditing.value).toBe(true)
  })

  it('takes the place on the server of a visit of that day that was deleted', async () => {
    // As it was downloaded, with a time.
    const followupDate = '2024-03-05 00:00:00'
    await addVisit(7, { ...lastVisit, id: 'S7', followupDate }, { itemId: 'S7', is_deleted: 1 })
    const visit = await open({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '130', diastolicPress: '80', hyptensFollowUpCurdrugstatList: [] })
    await visit.save()
    const added = await sqlModel<{ itemId: string; data: string }>(
      'SELECT itemId, data FROM followUp WHERE followupDate = ? AND is_deleted IS NOT 1',
      [Date.parse('2024-03-05')],
    )
    expect(added).toMatchObject([{ itemId: 'S7' }])
    expect(JSON.parse(added[0]!.data)).toMatchObject({
      ...{ id: 'S7', visitId: 'V1', systolicPress: '130' },
      ...{ hyptensFollowUpCurdrugstatList: [], removeMedicineRecordIds: '88,' },
    })
  })

  it('takes the place of a deleted visit also when nobody knows whether that has arrived', async () => {
    const followupDate = '2024-03-05'
    await addVisit(7, { ...LI, followupDate, weight: '99' }, { uploadStatus: '未上传', is_deleted: 1 })
    await saveUploadAttempts('followUp', [{ id: 7, sent: {}, fields: [] }])
    const visit = await open({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '130', diastolicPress: '80' })
    await visit.save()
    // By this id the server may know it.
    expect((await rows()).at(-1)).toMatchObject({ id: 7, form: { weight: '70', systolicPress: '130' } })
  })

  it('settles with a new visit what was begun of it before, and with a correction nothing', async () => {
    const route = 'pages/demo/fang/heightVisit'
    const begin = (key: string, { certNumId }: FormRecord, followupDate: string) => {
      const opened = { record: { followupDate } }
      const begun = { key, route, certNumId, opened, changes: { record: { systolicPress: '141' } } }
      platform.storage.set(key, begun)
    }
    begin('interrupted:1', LI, '2024-03-05')
    begin('interrupted:2', LI, '2024-03-04')
    begin('interrupted:3', ZHANG, '2024-03-05')
    const visit = await open({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '139', diastolicPress: '75' })
    await visit.save()
    const left = () => readInterruptedForms().map(({ key }) => key)
    expect(left()).toEqual(['interrupted:3', 'interrupted:2'])
    begin('interrupted:4', LI, '2024-03-05')
    visit.record.systolicPress = '138'
    await visit.save()
    expect(left()).toContain('interrupted:4')
  })

  it('refuses to move a visit to a day that has another one', async () => {
    const visit = await open({ type: 'create', id: 2 })
    Object.assign(visit.record, { systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    visit.record.followupDate = '2024-02-01'
    await visit.save()
    expect(feedback.toasts.at(-1)).toBe('该日期已存在随访记录，请修改随访日期')
    expect((await rows()).map(({ form }) => form.followupDate)).toEqual([
      '2023-11-01',
      '2024-02-01',
      '2024-03-05',
    ])
    visit.record.followupDate = '2024-02-02'
    await visit.save()
    expect(feedback.toasts.at(-1)).toBe('保存成功')
  })
})

describe('an open visit', () => {
  beforeEach(async () => {
    feedback = installTestPlatform().feedback
    setActivePinia(createPinia())
    await openDatabase()
    await initTable('followUp')
    await initTable('profile')
    await addVisit(1, { ...lastVisit, id: '', visitId: '' })
  })

  it('keeps the names that the server gives it while it is being edited', async () => {
    const visit = await open({ type: 'edit', id: 1 })
    await editModel('followUp', 'id = ?', { data: JSON.stringify(lastVisit) }, [1])
    visit.record.weight = '71'
    await visit.save()
    expect((await rows())[0]!.form).toMatchObject({ ...fromServer, weight: '71' })
  })

  it('keeps identifiers exact that are stored as numbers', async () => {
    const data = JSON.stringify({ ...lastVisit, id: 'ID' }).replace('"ID"', '1305008430055772160')
    await editModel('followUp', 'id = ?', { data }, [1])
    const visit = await open({ type: 'edit', id: 1 })
    visit.record.weight = '71'
    await visit.save()
    expect((await rows())[0]!.form.id).toBe('1305008430055772160')
  })

  it('is not saved into a row that was deleted meanwhile', async () => {
    const visit = await open({ type: 'edit', id: 1 })
    await editModel('followUp', 'id = ?', { is_deleted: 1 }, [1])
    visit.record.weight = '71'
    await visit.save()
    expect((await rows())[0]!.form.weight).toBe('70')
    expect(feedback.toasts).toEqual(['保存失败:这条随访已不存在，可能已被删除'])
  })

  it.each([
    ['new', [LI.certNumId], { ...ZHANG, weight: '55', hyptensFollowUpCurdrugstatList: [] }],
    ['same', [ZHANG.certNumId], { ...ZHANG, weight: '70' }],
    ['cancel', [LI.certNumId], { ...LI, infoNum: 'L1', weight: '70' }],
  ])('asks before it becomes the visit of another resident: %s', async (answer, residents, record) => {
    await addVisit(2, { ...ZHANG, weight: '55', followupDate: '2024-01-05' })
    const visit = await open({ type: 'edit', id: 1 })
    visit.form.fill({ ...ZHANG, infoNum: '' })
    feedback.answers = [answer]
    await visit.save()
    const saved = (await rows()).filter(({ id }) => id !== 2)
    expect(saved.map(({ certNumId }) => certNumId)).toEqual(residents)
    expect(visit.record).toMatchObject(record)
  })

  it.each([
    [
      'somebody else, who keeps what was entered and has their own body',
      ZHANG,
      {
        ...{ systolicPress: '151', height: '160', weight: '55', bodyMassIndex: '21.48' },
        ...{ motionFrequency: '5', exerDura: '1', dailySmokingNum: '0', sltIntake: '' },
        ...{ otherSigns: '胸片', checkDate: '2024-01-20', auxiExam: '' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    ],
    [
      'the same person with another digit',
      { ...LI, certNumId: '110119194803150131' },
      {
        ...{ systolicPress: '151', weight: '70', height: '1', sltIntake: '1', motionFrequency: '5' },
        ...{ otherSigns: '胸片', checkDate: '2024-01-20', auxiExam: '眼底出血' },
      },
    ],
    [
      'somebody without a visit',
      LADY_X,
      { systolicPress: '151', weight: '', sltIntake: '', visitUnit: 'U1' },
    ],
  ])('turns out to be about %s', async (_, person, stored) => {
    const own = { height: '160', weight: '55', bodyMassIndex: '21.48', dailySmokingNum: '0', sltIntake: '' }
    const drugs = { hyptensFollowUpCurdrugstatList: [{ medicineId: '7', drugName: '缬沙坦' }] }
    await addVisit(2, { ...complete, ...ZHANG, ...own, ...drugs, exerDura: '40', followupDate: '2024-01-05' })
    const entered = { systolicPress: '151', diastolicPress: '95', motionFrequency: '5' }
    const dates = { followupDate: '2024-03-05', nextFlupDate: '2024-06-05' }
    const xray = { otherSigns: '胸片', checkDate: '2024-01-20' }
    await addVisit(3, { ...lastVisit, reasonRef: '', refHosp: '', isRef: '', ...entered, ...xray, ...dates })
    await addVisit(4, { ...lastVisit, ...xray, checkDate: '2024-01-05', followupDate: '2024-02-03' })
    useAppStore().signBookData = { hosNameCode: 'U1' }
    const { form, save } = await open({ type: 'edit', id: 3 })
    // As taken over from an earlier visit.
    const imported = { auxiExam: '眼底出血', hyptensFollowUpCurdrugstatList: [{ drugName: '阿司匹林' }] }
    const from = { text: '', day: '2024-01-05' }
    form.fill(imported, { auxiExam: from, hyptensFollowUpCurdrugstatList: from })
    form.fill(person)
    feedback.answers = ['same']
    await save()
    // What is missing now is asked for.
    if (person === ZHANG) expect(feedback.toasts.at(-1)).toContain('摄盐')
    expect(form.record).toMatchObject({ ...person, ...dates, id: 'S1', ...stored })
  })

  it('keeps no “无” for another resident because its day is another one', async () => {
    const theirs = { otherSigns: '心电图异常', checkDate: '2024-01-04' }
    const nothing = { ...lastVisit, otherSigns: '无' }
    await addVisit(2, { ...nothing, ...ZHANG, ...theirs })
    await addVisit(3, { ...nothing, followupDate: '2024-02-03', checkDate: '2024-02-03' })
    await addVisit(4, { ...nothing, followupDate: '2024-03-04', checkDate: '2024-03-05' })
    const { form, save } = await open({ type: 'edit', id: 4 })
    feedback.answers = ['same']
    form.fill(ZHANG)
    await save()
    expect(form.record).toMatchObject({ ...ZHANG, ...theirs })
  })

  it('keeps a drug of today also when the first one to whom it was corrected was wrong, too', async () => {
    const drugs = (...names: string[]) => ({
      hyptensFollowUpCurdrugstatList: names.map((drugName) => ({ drugName })),
    })
    const earlier = { ...lastVisit, followupDate: '2024-01-05' }
    await addVisit(2, earlier)
    await addVisit(3, { ...earlier, ...ZHANG, ...drugs('缬沙坦') })
    await addVisit(4, { ...earlier, ...LADY_X, ...drugs('螺内酯') })
    const { form, save } = await open({ type: 'edit', id: 1 })
    form.fill(drugs('氨氯地平', '硝苯地平'))
    for (const person of [ZHANG, LADY_X]) {
      feedback.answers = ['same']
      form.fill(person)
      await save()
    }
    expect(form.record).toMatchObject({ ...LADY_X, ...drugs('硝苯地平', '螺内酯') })
  })

  it('leaves the next resident what was entered on a blank page, and nothing that was imported there', async () => {
    const { form, record } = await open({})
    const name = async (person: FormRecord) => {
      form.fill(person)
      form.state.undecided = true
      form.state.named = {}
      await vi.waitFor(() => expect(form.state.undecided).toBe(false))
    }
    await name(LI)
    form.fill({ systolicPress: '151', weight: '70' }, { weight: { text: '2月1日', day: '2024-02-01' } })
    feedback.answers = ['same']
    await name(ZHANG)
    expect(record).toMatchObject({ ...ZHANG, systolicPress: '151', weight: '' })
  })

  it('becomes no second visit of another resident on that day', async () => {
    await addVisit(2, { ...ZHANG, followupDate: lastVisit.followupDate })
    const visit = await open({ type: 'edit', id: 1 })
    visit.form.fill(ZHANG)
    feedback.answers = ['same']
    await visit.save()
    expect(feedback.toasts).toEqual(['该日期已存在随访记录，请修改随访日期'])
    expect(await rows()).toMatchObject([LI, ZHANG].map(({ certNumId }) => ({ certNumId })))
  })

  it.each([
    ['create', { ...MOVED, sex: '2' }],
    ['edit', { currentAdd: '东岭村8组', divisionId: 'g1', specPopClass: '05' }],
  ])('notes about the person what the archive says by now, unless it is stored: %s', async (type, noted) => {
    const before = { ...lastVisit, currentAdd: '东岭村8组', divisionId: 'g1', specPopClass: '05', sex: '2' }
    await editModel('followUp', 'id = ?', { data: JSON.stringify(before) }, [1])
    const { currentAdd, ...columns } = MOVED
    await addModel('profile', { ...LI, ...columns, data: JSON.stringify({ currentAdd }) })
    const visit = await open({ type, id: 1 })
    visit.form.fill({ systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    expect((await rows()).at(-1)!.form).toMatchObject({ systolicPress: '142', ...noted })
  })

  it('is stored under the name that the archive has by now', async () => {
    const visit = await open({ type: 'edit', id: 1 })
    await addModel('profile', { ...LI, residentName: '李秀兰', data: '{}' })
    visit.record.weight = '71'
    await visit.save()
    expect((await rows())[0]!.form).toMatchObject({ residentName: '李秀兰', weight: '71' })
  })

  it.each([
    ['at once', {}, 'new', 0, '55'],
    ['after a question when something was typed', { rate: '99' }, 'new', 1, '55'],
    ['not at all when the doctor goes back', { rate: '99' }, 'cancel', 1, '70'],
  ])('begins a copy again for another resident, %s', async (_, typed, answer, questions, weight) => {
    await addVisit(2, { ...ZHANG, weight: '55', followupDate: '2024-01-05' })
    const visit = await open({ type: 'create', id: 1 })
    visit.form.fill(typed)
    feedback.answers = [answer]
    const [, number] = residentFields
    number!.settle?.(visit.form, ZHANG.certNumId)
    await vi.waitFor(() => {
      expect(feedback.questions).toHaveLength(questions)
      expect(visit.record.certNumId).toBe(answer === 'new' ? ZHANG.certNumId : LI.certNumId)
      expect(visit.record.weight).toBe(weight)
    })
  })

  it('keeps an empty next date, so that nobody is due who is no longer looked after', async () => {
    useAppStore().setOptions = { isAutoAddVisit: true }
    const visit = await open({ type: 'edit', id: 1 })
    const last = { visitEffect: '3', nextFlupDate: '' }
    for (const chosen of [{ followupClass: '2' }, last, { followupClass: '1' }]) {
      visit.form.fill(chosen)
      await nextTick()
    }
    await visit.save()
    const [row] = await sqlModel<object>('SELECT nextFlupDate FROM followUp')
    expect(row).toEqual({ nextFlupDate: '' })
    expect((await open({ type: 'edit', id: 1 })).record.nextFlupDate).toBe('')
  })

  it('has not changed by a glance at an earlier one', async () => {
    await addVisit(2, { ...LI, weight: '75' })
    const { record, history } = await open({ type: 'edit', id: 1 })
    await history.view(2)
    expect(record).toEqual({ ...LI, weight: '75' })
    await history.view()
    expect(record.weight).toBe('70')
    expect(findPageGuard({ key: 1 })?.hasUnsavedChanges()).toBe(false)
  })

  it('saves what the doctor has typed, or says what is missing, while an earlier visit is shown', async () => {
    const earlier = { ...lastVisit, followupDate: '2023-11-01' }
    await addVisit(2, earlier)
    const { record, history } = await open({ type: 'edit', id: 1 })
    for (const [systolicPress, message, stored] of [
      ['', '收缩压不能为空', '130'],
      ['142', '保存成功', '142'],
    ] as const) {
      record.systolicPress = systolicPress
      await history.view(2)
      // As “保存后退出” does.
      await findPageGuard({ key: 1 })?.save()
      expect(feedback.toasts.at(-1)).toBe(message)
      const forms = Object.fromEntries((await rows()).map(({ id, form }) => [id, form]))
      expect(forms).toMatchObject({ 1: { followupDate: '2024-02-01', systolicPress: stored }, 2: earlier })
    }
  })

  it('takes a reading that comes while the doctor looks at an earlier visit, and what follows from it', async () => {
    useAppStore().setOptions = { followupClass: { value: true, systolicPress: 140, systolicPress1: 140 } }
    await addVisit(2, { ...lastVisit, followupDate: today() })
    const { record, history } = await openWithMonitor({ type: 'edit', id: 2 })
    await history.view(1)
    measure(151)
    // What the monitor had stored, perhaps of somebody else.
    measure(188, 0)
    expect(record.systolicPress).toBe('130')
    await history.view()
    await vi.waitFor(() =>
      expect(record).toMatchObject({ systolicPress: '151', rate: '1', followupClass: '2' }),
    )
  })

  it('keeps the next date that was agreed upon while a pressure is typed anew', async () => {
    const followupClass = { value: true, systolicPress: 140, systolicPress1: 140 }
    useAppStore().setOptions = { isAutoAddVisit: true, followupClass }
    const agreed = { systolicPress: '151', followupClass: '2', nextFlupDate: '2024-02-09' }
    await addVisit(2, { ...lastVisit, ...agreed })
    const { form, record } = await open({ type: 'edit', id: 2 })
    const { field } = findField(form.definition, 'systolicPress')!
    const dates = []
    for (const typed of ['1', '142', '132']) {
      form.set(field, 'systolicPress', typed, 'input')
      await nextTick()
      dates.push(record.nextFlupDate)
    }
    expect(dates).toEqual(['2024-05-01', '2024-02-09', '2024-05-01'])
  })

  it('of an earlier day gets nothing that is measured today unless the doctor says so', async () => {
    const { form, record } = await openWithMonitor({ type: 'edit', id: 1 })
    measure(151)
    expect(record.systolicPress).toBe('130')
    form.suggestions.systolicPress!.take()
    expect(record.systolicPress).toBe('151')
  })

  it('offers the newest reading, and the last one where a clock without seconds can’t tell', async () => {
    const { form } = await openWithMonitor({ type: 'edit', id: 1 })
    const offered = [0, 40, 160].map((secondsAgo, i) => {
      measure(151 + i, 0, Date.now() - secondsAgo * 1_000)
      return form.suggestions.systolicPress?.text.split(' ').at(-1)
    })
    expect(offered).toEqual(['151/90', '152/90', '152/90'])
  })

  it('keeps what the doctor has typed when a reading arrives', async () => {
    const { form, record } = await openWithMonitor({ type: 'create', ...LI })
    const type = (key: string, text: string) => {
      const { field } = findField(form.definition, key)!
      form.set(field, key, text, 'input')
      form.blur(field, text)
    }
    type('rate', '72')
    measure(151)
    expect(record).toMatchObject({ systolicPress: '151', rate: '72' })
    type('systolicPress', '142')
    measure(160)
    expect(record.systolicPress).toBe('142')
    expect(form.suggestions.systolicPress?.text).toContain('160/90')
  })

  it('says beside a pressure which ones it has replaced, until another resident is named', async () => {
    const { form } = await openWithMonitor({ type: 'create', ...LI })
    const said = [141, 152, 152, 163, 174, 185].map((pressure) => {
      measure(pressure)
      return describeValueOrigin(form, 'systolicPress').split('上次 ')[1]
    })
    expect(said).toEqual([undefined, '141', '141', '152、141', '163、152、141', '174、163、152'])
    expect(describeValueOrigin(form, 'rate')).not.toContain('上次')
    form.fill(ZHANG)
    form.state.named = ZHANG
    feedback.answers = ['new']
    await vi.waitFor(() => expect(form.record.systolicPress).toBe(''))
    measure(142)
    expect(describeValueOrigin(form, 'systolicPress')).not.toContain('上次')
  })

  it('gives another resident nothing that was begun with the one before', async () => {
    const { form, record } = await openWithMonitor({ type: 'create', ...LI })
    form.fill(ZHANG)
    form.state.named = ZHANG
    await vi.waitFor(() => expect(feedback.toasts.at(-1)).toContain('已换成'))
    measure(151, Date.now() - 30_000)
    expect(record.systolicPress).toBe('')
    expect(form.suggestions.systolicPress?.text).toMatch(/^\d\d:\d\d 鱼跃血压计测得 151\/90$/)
    vi.setSystemTime(Date.now() + 60_000)
    measure(142, Date.now() - 30_000)
    expect(record).toMatchObject({ ...ZHANG, systolicPress: '142' })
  })

  it.each(['new', 'cancel'])(
    'keeps what is measured while the doctor decides whose it is: %s',
    async (answer) => {
      const { form, record } = await openWithMonitor({ type: 'create', ...LI })
      form.fill({ ...ZHANG, rate: '99' })
      vi.spyOn(platform.feedback, 'decide').mockImplementation(async () => {
        measure(151)
        return answer
      })
      form.state.named = ZHANG
      await vi.waitFor(() => expect(form.suggestions.systolicPress).toBeDefined())
      expect(record.systolicPress).toBe('')
    },
  )

  it('leaves a reading to the doctor that comes during the save or after it', async () => {
    await addVisit(2, { ...lastVisit, followupDate: today() })
    const { form, record, save } = await openWithMonitor({ type: 'edit', id: 2 })
    const saving = save()
    measure(151)
    await saving
    await vi.waitFor(() => expect(form.suggestions.systolicPress).toBeDefined())
    expect(findPageGuard({ key: 1 })?.hasUnsavedChanges()).toBe(false)
    form.suggestions.systolicPress!.take()
    expect(record.systolicPress).toBe('151')
    await save()
    expect((await rows()).find(({ id }) => id === 2)!.form.systolicPress).toBe('151')
  })

  it('opens no special archive for a patient of many years, who was named on a blank form', async () => {
    const visit = await open({})
    visit.form.fill({ ...complete, ...LI, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    expect(await rows()).toHaveLength(2)
    expect(platform.storage.get('gxyMindList')).toBeUndefined()
  })

  it('opens no special archive with the values of the resident before', async () => {
    const visit = await open({ type: 'edit', id: 1 })
    visit.form.fill({ certNumId: ZHANG.certNumId })
    feedback.answers = ['cancel']
    await visit.createArchive?.()
    expect(platform.storage.get('gxyMindList')).toBeUndefined()
    expect(visit.record.certNumId).toBe(LI.certNumId)
  })

  it('opens no blank special archive in place of one that was written and sent', async () => {
    markSpecialArchivesSent('gxyMindList', [ZHANG.certNumId])
    const visit = await open({ type: 'create', ...ZHANG })
    visit.form.fill({ ...complete, ...ZHANG, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    expect(readSpecialArchives('gxyMindList')).toEqual([])
    await visit.createArchive?.()
    expect(readSpecialArchives('gxyMindList')).toMatchObject([ZHANG])
    expect(feedback.toasts.at(-1)).toContain('平台上已有这份专档')
  })

  it('opens the special archive of a first visit, and leaves what a doctor wrote there', async () => {
    const visit = await open({ type: 'create', ...ZHANG })
    visit.form.fill({ ...complete, ...ZHANG, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    const archives = () => JSON.parse(platform.storage.get('gxyMindList') as string) as FormRecord[]
    expect(archives()).toMatchObject([
      { ...ZHANG, systolicPress: '130', checkoutSrc: '1', uploadStatus: '2' },
    ])

    const byHand = { checkoutSrc: '3', familyHistroy: '父亲', createName: '李国栋', createPer: '' }
    platform.storage.set('gxyMindList', [{ ...archives()[0], ...byHand }])
    useAppStore().userInfo = { doctorInfo: { name: '陈医生', doctorNo: 'D1' } }
    visit.record.systolicPress = '135'
    await visit.save()
    expect(archives()).toMatchObject([{ ...ZHANG, systolicPress: '135', ...byHand }])
  })

  it('takes the special archive of a first visit along to the right ID number', async () => {
    const mistyped = { ...ZHANG, certNumId: ZHANG.certNumId.slice(0, 15) }
    const visit = await open({ type: 'create', ...mistyped })
    visit.form.fill({ ...complete, ...mistyped, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    visit.form.fill(ZHANG)
    feedback.answers = ['same']
    await visit.save()
    expect(JSON.parse(platform.storage.get('gxyMindList') as string)).toMatchObject([ZHANG])
  })
})
