/** Opens, edits and saves hypertension visits in a real database. */

import { describe, expect, it, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { today } from '@/common/dates'
import { setCachedConfig } from '@/config/cache'
import { addModel, editModel, findModel, sqlModel } from '@/database/connection'
import { markSpecialArchivesSent, readSpecialArchives } from '@/database/special-archives'
import { describeValueOrigin } from '@/forms/carry-over'
import { readInterruptedForms } from '@/forms/interrupted-forms'
import { usePressureReadings } from '@/forms/measurements/device-readings'
import { type FormRecord, findField } from '@/forms/types'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { type PageQuery, platform } from '@/platform'
import { useAppStore } from '@/store/app'
import { saveUploadAttempts } from '@/sync/upload-attempts'
import { residentFields } from '@/visits/form/resident-fields'
import {
  addVisit,
  completeVisit,
  LI,
  latestVisit,
  openPage,
  readRows,
  serverValues,
  TIME_ZONES,
  TODAYS_DATES,
  useEarlierVisits,
  useStoredVisit,
  WANG,
  ZHANG,
} from './testing'

/** Values in the archive after the resident moved and got a second disease. */
const ARCHIVE_AFTER_MOVE = { currentAdd: '西岭村3组', divisionId: 'g2', specPopClass: '05,06' }

/** Opens a visit that receives the readings of a blood pressure monitor. */
async function openVisitWithMonitor(query: PageQuery) {
  // The reported page has key 1, the same key that `openPage` gives to the page it provides, so
  // the platform’s page stack and the opened visit refer to one page.
  platform.navigation.pages = () => [{ key: 1, route: '', query: {} }]
  const visit = await openPage(query)
  // Maps names in a reading to fields of the form. `sendReading` sends no `heart`, so the readings
  // in these tests leave the rate alone.
  const keys = { highPressure: 'systolicPress', heart: 'rate' }
  // The composable needs the app’s context for injected values and a scope that owns its effects,
  // because no component is mounted here. It runs after `openPage`, since it works on the finished
  // form.
  visit.app.runWithContext(() => effectScope().run(() => usePressureReadings(visit.form, keys)))
  return visit
}

/**
 * Emits a reading as the monitor would. Both times default to the moment of the call; a start of 0
 * stands for a reading whose start isn’t known to be recent. The lower pressure is 90 in all of
 * them, which is why suggestions read like “151/90”.
 */
function sendReading(highPressure: number, startedAt = Date.now(), measuredAt = Date.now()): void {
  const times = { startedAt, measuredAt }
  const monitorReading = { devType: 'YUWELL-BPM', deviceId: 'a', name: 'YE666', ...times } as const
  platform.events.emit('getBleValue', {
    data: { ...monitorReading, highPressure, lowPressure: 90, issues: [] },
  })
}

// In Shanghai, 7:00 on 5 March is still 23:00 UTC on 4 March. In New York, midnight UTC of 5 March
// is still the evening of 4 March. A day that is computed in the wrong zone therefore shows up as
// 4 March in one of the two runs.
describe.each(TIME_ZONES)('in %s', (zone) => {
  const testPlatform = useEarlierVisits(zone)

  // Builds the query for converting a visit for another disease into a hypertension visit. Its
  // weight of 66 is stored under `currentWeight` and differs from the 70 in LI’s stored visits, so
  // a test can tell where a weight came from. Values in `data` override the defaults.
  const createSwitchQuery = (data: object) => ({
    type: 'switch',
    data: { ...LI, currentWeight: '66', ...data },
  })

  // Each case names a query, whether the page then edits a stored row, and the part of the record
  // that matters. Two results are calculated: a weight of 66 at a height of 165 cm gives 66 /
  // 1.65² = 24.24, and a visit on 2024-02-02 gets its next date three months later. Where the
  // converted weight dates from 2024-01-05, the stored 70 of 1 February is newer and wins.
  it.each<[what: string, query: PageQuery, isEditing: boolean, record: FormRecord]>([
    ['a stored visit', { type: 'edit', id: 2 }, true, latestVisit],
    [
      'a copy of the selected visit',
      { type: 'create', id: 2 },
      false,
      {
        ...TODAYS_DATES,
        ...{ systolicPress: '', weight: '70', photo: '', flupDocId: 'D2', flupDoc: '陈秀兰' },
        ...{ reasonRef: '', refHosp: '', isRef: '' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '氨氯地平' }],
      },
    ],
    [
      'a copy of the resident’s latest visit',
      { type: 'create', ...LI },
      false,
      { ...TODAYS_DATES, ...LI, weight: '70' },
    ],
    [
      'a blank visit for a resident without earlier ones',
      { type: 'create', ...ZHANG },
      false,
      { ...ZHANG, followupDate: '' },
    ],
    ['a blank visit without a resident', {}, false, { ...TODAYS_DATES, certNumId: '', flupDocId: 'D1' }],
    [
      'the stored visit of the same day, with the weight of a diabetes visit',
      createSwitchQuery({ followupDate: '2024-02-01' }),
      true,
      { followupDate: '2024-02-01', systolicPress: '130', weight: '66', photo: 'data:old' },
    ],
    [
      'a new visit for the day of a diabetes visit, with its measurements',
      createSwitchQuery({ followupDate: '2024-02-02', bloodPressure: '150', height: '165' }),
      false,
      {
        ...{ followupDate: '2024-02-02', nextFlupDate: '2024-05-02' },
        ...{ systolicPress: '150', weight: '66', bodyMassIndex: '24.24' },
      },
    ],
    [
      'a new visit with the measurements of a general-population visit',
      {
        ...createSwitchQuery({
          followupDate: '2024-03-05',
          systolicPressure: '151',
          heartRate: '88',
          weight: '66',
        }),
        kind: 'general',
      },
      false,
      {
        ...TODAYS_DATES,
        systolicPress: '151',
        diastolicPress: '',
        rate: '88',
        weight: '66',
        checkDate: '2024-03-05',
      },
    ],
    [
      'a new visit with the latest weight, although a diabetes visit has an older one',
      {
        ...createSwitchQuery({ followupDate: '2024-03-05' }),
        origins: { currentWeight: { text: '1月5日', day: '2024-01-05' } },
      },
      false,
      { ...TODAYS_DATES, weight: '70' },
    ],
    [
      'a new visit with the doctor, method and adverse reaction of a diabetes visit',
      {
        ...createSwitchQuery({
          ...{ followupDate: '2024-03-05', followupMeth: '3', flupDocId: 'D7', flupDoc: '李医生' },
          ...{ adverseReactions: '2', advDrugReacDescr: '干咳' },
        }),
        origins: { followupMeth: { text: '1月5日', day: '2024-01-05' } },
      },
      false,
      { followupMeth: '3', flupDocId: 'D7', flupDoc: '李医生', advDrugReac: 'y', advDrugReacDescr: '干咳' },
    ],
    [
      'the stored visit of the same day, with its own doctor and method',
      createSwitchQuery({
        followupDate: '2024-02-01',
        followupMeth: '3',
        flupDocId: 'D7',
        flupDoc: '李医生',
      }),
      true,
      { followupMeth: '1', flupDocId: 'D2' },
    ],
    [
      'a new visit for today, because the diabetes visit has no date',
      createSwitchQuery({}),
      false,
      { ...TODAYS_DATES, systolicPress: '', weight: '66' },
    ],
    [
      'a first visit for today, after a diabetes visit at which the resident was missed',
      {
        type: 'switch',
        data: JSON.stringify({
          ...ZHANG,
          followupDate: '2024-02-02',
          flupDocId: 'D3',
          visitEffect: '2',
          noVisitReason: '3',
        }),
      },
      false,
      { ...TODAYS_DATES, ...ZHANG, flupDocId: 'D3', flupDoc: '', visitEffect: '', noVisitReason: '' },
    ],
  ])('opens %s', async (_what, query, isEditing, expectedValues) => {
    // The copied visit contains just the number D2, so the expected name can come only from this
    // list. D3 isn’t in the list, and the case that uses it expects an empty name.
    setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
    const visit = await openPage(query)
    expect(visit.record).toMatchObject(expectedValues)
    expect(visit.isEditing.value).toBe(isEditing)
  })

  // With a limit of 140, a pressure of 150 leads to class 2. Without a pressure there is nothing
  // to classify, and the class must stay empty instead of taking the '1' of the diabetes visit.
  it.each([
    ['150', '2'],
    ['', ''],
  ])(
    'determines the class of a converted visit from its blood pressure "%s", not from the diabetes visit',
    async (pressure, expectedClass) => {
      const classLimits = { value: true, systolicPress: 140, diastolicPress: 90 }
      useAppStore().toSetOptions({ followupClass: classLimits })
      // ZHANG has no stored visits in this group of tests, so no class can be copied from an
      // earlier hypertension visit and disturb the result.
      const diabetesVisit = {
        ...ZHANG,
        followupDate: '2024-03-05',
        bloodPressure: pressure,
        followupClass: '1',
      }
      const { record } = await openPage({ type: 'switch', data: diabetesVisit, kind: 'diabetes' })
      expect(record.followupClass).toBe(expectedClass)
    },
  )

  const MET_VALUES = { visitEffect: '1', followupMeth: '2', flupDocId: 'D7', flupDoc: '' }
  const MISSED_VALUES = { visitEffect: '2', noVisitReason: '4', followupMeth: '3' }
  // Differs from the missed visit in `visitEffect` alone, so the two cases show that this value
  // decides whether a stored outcome may be replaced.
  const ENDED_CARE_VALUES = { ...MISSED_VALUES, visitEffect: '3' }
  // The columns are the values of the converted visit, those of the stored visit of the same day,
  // the kind of the converted visit, and the expected record. A stored outcome gives way only if
  // the resident had been missed; a visit at which the resident was met, or which ended care,
  // keeps its own.
  it.each<[what: string, converted: FormRecord, stored: FormRecord, kind: string, expected: FormRecord]>([
    [
      'replaces the outcome of a missed visit',
      MET_VALUES,
      MISSED_VALUES,
      'diabetes',
      { ...MET_VALUES, noVisitReason: '', hyptensSymptoms: '1' },
    ],
    ['keeps the outcome if care has ended', MET_VALUES, ENDED_CARE_VALUES, 'diabetes', ENDED_CARE_VALUES],
    ['keeps the outcome if the resident was met', MISSED_VALUES, MET_VALUES, 'diabetes', MET_VALUES],
    [
      'no longer marks the resident as missed if measurements are added',
      { heartRate: '88' },
      MISSED_VALUES,
      'general',
      { visitEffect: '', noVisitReason: '', followupMeth: '1', rate: '88' },
    ],
  ])(
    'merges a visit for another disease into the stored visit of the same day: %s',
    async (...[, convertedValues, storedValues, kind, expectedValues]) => {
      // Row 3 is dated 5 March like the converted visit, which forces a merge. `storedValues`
      // comes last so that it overrides the outcome of the template. The symptoms are emptied, yet
      // the first case expects '1', the answer in LI’s earlier visits.
      await addVisit(3, { ...latestVisit, ...TODAYS_DATES, hyptensSymptoms: '', ...storedValues })
      const query = createSwitchQuery({ followupDate: '2024-03-05', ...convertedValues })
      // An origin in January says that the converted outcome is itself older than the visit. It is
      // passed only for the stored missed visit, recognised by object identity, to show that such
      // a visit is completed even then.
      const origins = { visitEffect: { text: '', day: '2024-01-05' } }
      expect(
        (await openPage({ ...query, kind, origins: storedValues === MISSED_VALUES ? origins : {} })).record,
      ).toMatchObject(expectedValues)
    },
  )

  it('merges the drugs for both diseases into a converted visit, except for a drug that was stopped', async () => {
    useAppStore().toSetOptions({ syncDrugstat: true })
    // Builds a record with one drug list under the given key, so the same helper serves both
    // diseases.
    const createDrugs = (list: string, ...names: string[]) => ({
      [list]: names.map((drugName) => ({ drugName })),
    })
    const [hypertensionDrugsKey, diabetesDrugsKey] = [
      'hyptensFollowUpCurdrugstatList',
      'diabatesFollowUpCurdrugstatList',
    ] as const
    const earlierVisit = { ...LI, followupDate: '2024-02-03' }
    // Type 2 and the other list key make this row a diabetes visit; `addVisit` would otherwise
    // store type 1.
    await addVisit(
      3,
      { ...earlierVisit, ...createDrugs(diabetesDrugsKey, '甘精胰岛素', '阿司匹林') },
      { type: 2 },
    )
    await addVisit(4, { ...earlierVisit, ...createDrugs(hypertensionDrugsKey, '氨氯地平', '阿司匹林') })
    // The new diabetes visit no longer lists 阿司匹林, which both earlier visits of 3 February
    // contain. That counts as stopped, so the drug must not return through the earlier
    // hypertension list.
    const diabetesVisit = {
      ...LI,
      followupDate: '2024-03-05',
      ...createDrugs(diabetesDrugsKey, '甘精胰岛素'),
    }
    const { record } = await openPage({ type: 'switch', data: diabetesVisit, kind: 'diabetes' })
    // The result joins 甘精胰岛素 from the diabetes visit with 氨氯地平 from the earlier hypertension
    // visit. Array lengths have to match in `toMatchObject`, so a third drug would fail the test.
    expect(record).toMatchObject(createDrugs(hypertensionDrugsKey, '甘精胰岛素', '氨氯地平'))
  })

  it('saves a converted visit even if the doctor changed nothing', async () => {
    // The date leads to LI’s stored visit of 1 February, whose weight is 70. Opening the page has
    // already changed it to 66, and this difference alone must be enough for the save to write the
    // row.
    const visit = await openPage(createSwitchQuery({ followupDate: '2024-02-01' }))
    await visit.save()
    expect((await readRows())[1]!.form.weight).toBe('66')
  })

  it('saves a copied visit as a new row, and updates this row with the next save', async () => {
    const visit = await openPage({ type: 'create', id: 2 })
    Object.assign(visit.record, { systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    // The first save has turned the copy into a stored row. From now on the same page has to
    // remember that row, otherwise this change would create a second copy.
    visit.record.systolicPress = '138'
    await visit.save()

    const [first, second, copiedVisit, ...others] = await readRows()
    expect(others).toEqual([])
    // Compares the source of the copy with its original values, because copying and saving must
    // leave it untouched, including its server identifiers.
    expect([first!.id, second!.form]).toEqual([1, latestVisit])
    const nextFlupDate = Date.parse(TODAYS_DATES.nextFlupDate)
    expect(copiedVisit).toMatchObject({ certNumId: LI.certNumId, nextFlupDate, uploadStatus: '未上传' })
    // The empty identifiers matter: with S1, V1 and E1 of the source, the upload would refer to
    // the visit of 1 February instead of a new one.
    expect(copiedVisit!.form).toMatchObject({
      ...TODAYS_DATES,
      systolicPress: '138',
      id: '',
      visitId: '',
      examNum: '',
    })
  })

  it('merges a second visit of the same day into the first one, without losing values', async () => {
    // Both drugs carry an identifier of the server. The merge has to preserve them, since a later
    // removal is reported by these numbers.
    const drugs = [
      { medicineId: '88', drugName: '氨氯地平', drugFreq: '1' },
      { medicineId: '89', drugName: '缬沙坦' },
    ]
    const firstVisit = {
      ...latestVisit,
      ...WANG,
      ...TODAYS_DATES,
      waistline: '80',
      hyptensFollowUpCurdrugstatList: drugs,
    }
    await addVisit(3, firstVisit)
    // The page opens without a resident, so it can’t know at this point that WANG already has a
    // visit today. The match must happen during the save.
    const visit = await openPage({})
    // The entered drugs have no `medicineId`, so 氨氯地平 can be matched with the stored drug by its
    // name only.
    const enteredDrugs = [{ drugName: '氨氯地平', drugFreq: '2' }, { drugName: '阿司匹林' }]
    // WANG’s number ends in X. Entering it with a small x checks that the search for the day’s
    // visit ignores the case of this check character.
    visit.form.fill({
      ...completeVisit,
      ...WANG,
      certNumId: WANG.certNumId.toLowerCase(),
      systolicPress: '142',
    })
    visit.form.fill({ ...TODAYS_DATES, hyptensFollowUpCurdrugstatList: enteredDrugs })
    await visit.save()

    const mergedRow = (await readRows()).at(-1)!
    expect(mergedRow).toMatchObject({ id: 3, uploadStatus: '未上传' })
    expect(mergedRow.form).toMatchObject({
      ...serverValues,
      systolicPress: '142',
      waistline: '80',
      photo: 'data:old',
    })
    // 氨氯地平 keeps its identifier 88 and takes the new frequency, 阿司匹林 is added, and 缬沙坦 stays
    // although it wasn’t entered. No stored drug is lost, so the list of removed identifiers is
    // empty.
    expect(mergedRow.form).toMatchObject({
      hyptensFollowUpCurdrugstatList: [{ ...drugs[0], drugFreq: '2' }, { drugName: '阿司匹林' }, drugs[1]],
      removeMedicineRecordIds: '',
    })
    expect(testPlatform.feedback.toasts).toEqual(['当日已有随访记录，已更新'])

    // The form now shows the merged visit, so that values which the doctor clears are deleted.
    expect(visit.record).toEqual(mergedRow.form)
    // Clearing now counts as a deliberate deletion, unlike a value that was missing before the
    // merge. The identifiers 88 and 89 are recorded for removal; 阿司匹林 has none and doesn’t appear.
    visit.form.fill({ hyptensFollowUpCurdrugstatList: [], waistline: '' })
    await visit.save()
    expect((await readRows()).at(-1)!.form).toMatchObject({
      ...{ waistline: '', hyptensFollowUpCurdrugstatList: [], removeMedicineRecordIds: '88,89,' },
    })
  })

  it('doesn’t overwrite the day’s first visit with values copied from an earlier day', async () => {
    // These values differ from those of visit 2, which is copied later (weight 70, doctor D2), so
    // an overwritten value would be noticed. `visitEffect` is empty to show that a gap may still
    // be filled.
    const storedValues = { weight: '72', nextFlupDate: '2024-03-18', flupDocId: 'D9', visitEffect: '' }
    await addVisit(3, {
      ...{
        ...latestVisit,
        ...TODAYS_DATES,
        ...storedValues,
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    })
    const visit = await openPage({ type: 'create', id: 2 })
    // Origins tell copied values from entered ones, and the merge depends on this difference. The
    // doctor’s number has an origin too, although its text is empty.
    expect(visit.form.origins).toMatchObject({ weight: { text: '2月1日' }, flupDocId: { text: '' } })
    visit.form.fill({ systolicPress: '142', diastolicPress: '88', rate: '1' })
    await visit.save()
    // The entered pressure of 142 replaces the stored one, while the stored weight of 72 beats the
    // copied 70. `visitEffect` was empty in the row, so it becomes '1'.
    expect((await readRows()).at(-1)).toMatchObject({
      id: 3,
      form: {
        ...{ ...storedValues, visitEffect: '1', systolicPress: '142' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    })
  })

  // The columns are the day’s first visit, the values entered in the second one, and the merged
  // result. Dependent values move together: a pressure that changes the class from 1 to 2 also
  // moves the next date to 2024-03-18, but if the stored class was 2 already, the agreed
  // 2024-03-12 stays. Likewise, a reason for irregular medication can’t stand beside the answer
  // “regular”, so the entered one of the two decides.
  it.each<[what: string, first: FormRecord, entered: FormRecord, expected: FormRecord]>([
    [
      'keeps the weight if only its target was entered',
      { weight: '99', followupClass: '1' },
      { targetWeight: '65', systolicPress: '131', diastolicPress: '81' },
      { weight: '99', targetWeight: '65', followupClass: '2' },
    ],
    [
      'updates the class and the next date for a new blood pressure',
      { followupClass: '1', nextFlupDate: '2024-06-05' },
      { systolicPress: '168', diastolicPress: '101' },
      { systolicPress: '168', followupClass: '2', nextFlupDate: '2024-03-18' },
    ],
    [
      'keeps the agreed next date if the class stays the same',
      { followupClass: '2', nextFlupDate: '2024-03-12' },
      { systolicPress: '168', diastolicPress: '101' },
      { followupClass: '2', nextFlupDate: '2024-03-12' },
    ],
    [
      'replaces the outcome and the next date of a missed visit',
      { visitEffect: '2', noVisitReason: '4', followupMeth: '3', nextFlupDate: '2024-03-12' },
      { systolicPress: '131', diastolicPress: '81' },
      { visitEffect: '1', noVisitReason: '', followupMeth: '1', nextFlupDate: '2024-03-18' },
    ],
    [
      'clears the reason for irregular medication once it is regular',
      { medicCompli: '2', medicineNot: '4' },
      { medicCompli: '1' },
      { medicCompli: '1', medicineNot: '' },
    ],
    [
      'adds the answer “irregular” to an entered reason',
      { medicCompli: '1' },
      { medicineNot: '4' },
      { medicCompli: '2', medicineNot: '4' },
    ],
    [
      'clears the next date if care has ended',
      {},
      { visitEffect: '3', nextFlupDate: '' },
      { visitEffect: '3', nextFlupDate: '', weight: '70' },
    ],
  ])(
    'merges a second visit of the same day: %s',
    async (_, firstVisitValues, enteredValues, expectedValues) => {
      useAppStore().setOptions = { isAutoAddVisit: true }
      // Values of the visit that is copied. They are chosen to differ from the first visit of the
      // day: a weight of 84 in the result would mean that a copied value had displaced the stored
      // 99 or 70.
      const copiedValues = { followupClass: '2', weight: '84', medicCompli: '2', medicineNot: '1' }
      await addVisit(3, { ...latestVisit, ...copiedValues })
      await addVisit(4, { ...latestVisit, ...TODAYS_DATES, ...firstVisitValues })
      // Copies row 3 although row 4 already exists for today. The form thus starts with copied
      // values, and the conflict with row 4 is settled by the save.
      const { form, save } = await openPage({ type: 'create', id: 3 })
      // With automatic dates, the copied class 2 leads to 18 March instead of the 5 June that
      // other new visits get. This derived date must not count as entered by the doctor.
      expect(form.record).toMatchObject({ followupClass: '2', nextFlupDate: '2024-03-18' })
      // Supplies the blood pressure for the cases that enter none. The values of the case follow
      // and override it where they contain their own.
      form.fill({ systolicPress: '130', diastolicPress: '80' })
      form.fill(enteredValues)
      await save()
      expect((await readRows()).at(-1)).toMatchObject({ id: 4, form: expectedValues })
    },
  )

  it('omits copied measurements and answers from a missed visit, but copies them into the next one', async () => {
    const { form, save } = await openPage({ type: 'create', id: 2 })
    expect(form.record).toMatchObject({ weight: '70', height: '1' })
    // Sets the outcome and two values of the missed visit itself. The entered rate equals no
    // copied value, since the copy holds '1' in this field.
    form.fill({ visitEffect: '2', followupMeth: '3', rate: '70' })
    await save()
    // The copied weight, class and symptoms would claim an examination that didn’t take place, so
    // they are emptied. The height stays although it was copied.
    expect((await readRows()).at(-1)!.form).toMatchObject({
      weight: '',
      followupClass: '',
      hyptensSymptoms: '',
      followupMeth: '3',
      height: '1',
      rate: '70',
    })
    // The open form must show what was stored; otherwise the next save from this page would write
    // the dropped weight back.
    expect(form.record.weight).toBe('')

    vi.setSystemTime(new Date(2024, 3, 5, 7))
    // Opens by resident instead of by row, so the page itself has to choose the earlier visits
    // from which it copies.
    const nextVisit = await openPage({ type: 'create', ...LI })
    expect(nextVisit.record).toMatchObject({
      weight: '70',
      hyptensSymptoms: '1',
      followupMeth: '1',
      rate: '70',
    })
    // The texts name the day from which each value was taken. They show that one new visit can
    // draw on two earlier ones.
    expect(nextVisit.form.origins).toMatchObject({
      ...{ weight: { text: '2月1日' }, hyptensSymptoms: { text: '2月1日' }, rate: { text: '3月5日' } },
    })
  })

  // `days` holds the expected examination date of the new visit on 5 March and of the next one on
  // 5 April. A real finding keeps its date of 5 January in both, whereas “无” (no finding) takes
  // the date of the visit it is copied into.
  it.each<[what: string, otherSigns: string, checkDate: string | null, settings: object, days: string[]]>([
    ['with its examination date', '心电图', '2024-01-05', {}, ['2024-01-05', '2024-01-05']],
    [
      'with the new visit’s date if the finding is “无”',
      '无',
      '2024-01-05',
      {},
      ['2024-03-05', '2024-04-05'],
    ],
    ['without a date if it had none', '心电图', null, {}, ['', '']],
    [
      'without its date if a setting hides that field',
      '心电图',
      '2024-01-05',
      { heightVisit: { checkDate: true } },
      ['', ''],
    ],
  ])(
    'copies the last finding into new visits, even after a missed one: %s',
    async (_, otherSigns, checkDate, settings, expectedDates) => {
      useAppStore().setOptions = settings
      // The visit of 3 February is newer than the two that exist already, so it is the one whose
      // finding is copied.
      await addVisit(3, { ...latestVisit, followupDate: '2024-02-03', otherSigns, checkDate })
      const { record, form, save } = await openPage({ type: 'create', ...LI })
      expect(record).toMatchObject({ otherSigns, checkDate: expectedDates[0] })
      form.fill({ visitEffect: '2' })
      await save()
      // A missed visit keeps only findings that have a date of their own.
      const hasOwnDate = expectedDates[0] === checkDate
      // In the first case both dates are 2024-01-05 and the finding stays. In the others the form
      // shows the date of the new visit or an empty one, which differs from the stored value, so
      // the missed visit must not claim the finding.
      expect((await readRows()).at(-1)!.form.otherSigns).toBe(hasOwnDate ? otherSigns : '')
      vi.setSystemTime(new Date(2024, 3, 5, 7))
      const nextVisit = await openPage({ type: 'create', ...LI })
      // In three of the four cases the missed visit has stored an empty finding. The finding is
      // expected here nevertheless, so the copy has to reach back past it to 3 February.
      expect(nextVisit.record).toMatchObject({ otherSigns, checkDate: expectedDates[1] })
    },
  )

  // Whether a stored date was copied is judged against the earlier visit. The same finding with
  // the same date counts as copied and moves to 5 March with a new finding. If the date or the
  // finding differs, the date counts as entered and stays.
  it.each([
    ['updates a copied examination date', '胸片', '2024-01-05', TODAYS_DATES.followupDate],
    ['keeps an examination date that the doctor entered', '胸片', '2024-01-20', '2024-01-20'],
    [
      'keeps an entered examination date, even if the earlier visit has the same one',
      '眼底出血',
      '2024-01-05',
      '2024-01-05',
    ],
  ])('%s when the doctor enters another finding', async (_, otherSigns, checkDate, expectedDate) => {
    const earlierFinding = { otherSigns: '胸片', checkDate: '2024-01-05', followupDate: '2024-02-03' }
    await addVisit(3, { ...latestVisit, ...earlierFinding })
    await addVisit(4, { ...latestVisit, ...TODAYS_DATES, otherSigns, checkDate })
    // Three ways to arrive at row 4: opening it, starting a new visit that the save merges into
    // it, and converting a visit of the same day. The rule for the date has to hold for each.
    const queries = [{ type: 'edit', id: 4 }, { type: 'create', ...LI }, createSwitchQuery(TODAYS_DATES)]
    for (const query of queries) {
      const { form, save } = await openPage(query)
      form.fill({ systolicPress: '142', diastolicPress: '88' })
      await save()
      // The finding is set as if typed, after the save. It isn’t saved again, so row 4 still has
      // its original finding when the next query is tried.
      form.set(findField(form.definition, 'otherSigns')!.field, 'otherSigns', '心电图：房颤', 'input')
      expect(form.record).toMatchObject({ followupDate: TODAYS_DATES.followupDate, checkDate: expectedDate })
    }
  })

  it('doesn’t overwrite the blood pressure and class of the day’s first visit with values imported from an earlier day', async () => {
    const storedValues = { systolicPress: '168', diastolicPress: '101', followupClass: '2' }
    await addVisit(3, { ...latestVisit, ...TODAYS_DATES, ...storedValues })
    const { form, save } = await openPage({ type: 'create', id: 2 })
    const importedValues = { systolicPress: '130', diastolicPress: '80', followupClass: '3' }
    const origin = { text: '1月5日', day: '2024-01-05' }
    // Gives every imported value an origin of 5 January. Without origins they would count as
    // entered today and would replace the stored 168/101, as values typed for a second visit do.
    form.fill(importedValues, Object.fromEntries(Object.keys(importedValues).map((key) => [key, origin])))
    await save()
    expect((await readRows()).at(-1)).toMatchObject({ id: 3, form: storedValues })
  })

  // A changed visit date makes the form derive other dates from it. This test separates such
  // derived dates from ones that the doctor agreed on.
  it('keeps the dates of a stored visit when a second visit is entered for the same day', async () => {
    const dates = { followupDate: '2024-03-01', nextFlupDate: '2024-03-14', checkDate: '2024-02-27' }
    await addVisit(3, { ...latestVisit, ...dates })
    const { form, save } = await openPage({ type: 'create', id: 2 })
    // Uses `set` with 'change', as the date field would, so that dependent dates follow: three
    // months later for the next visit, and the same day for the examination.
    form.set(findField(form.definition, 'followupDate')!.field, 'followupDate', '2024-03-01', 'change')
    expect(form.record).toMatchObject({ nextFlupDate: '2024-06-01', checkDate: '2024-03-01' })
    form.fill({ systolicPress: '142', diastolicPress: '88' })
    await save()
    // The entered pressure reaches row 3, but 14 March and 27 February stay, because the dates in
    // the form were derived and not entered.
    expect((await readRows()).at(-1)).toMatchObject({ id: 3, form: { ...dates, systolicPress: '142' } })
  })

  // A due visit is a planned row without a visit date. Opening it, copying it and starting a visit
  // for its resident must all lead to the same result: one real visit in its place.
  it.each([
    { type: 'edit', id: 9 },
    { type: 'create', id: 9 },
    { type: 'create', ...ZHANG },
  ])('replaces the due visit with the first visit if the page was opened with %o', async (query) => {
    const dueVisit = { ...ZHANG, flupDocId: 'D3', specPopClass: '05', firstFollowUp: true }
    // `addVisit` spreads these columns last, so the null replaces the date that it computes from
    // the record. The next date says when the visit is due.
    const columns = { uploadStatus: '未上传', followupDate: null, nextFlupDate: Date.parse('2024-03-01') }
    await addVisit(9, dueVisit, columns)
    // The resident’s disease has changed since the due visit was created.
    await addModel('profile', { ...ZHANG, id: 1, specPopClass: '06' })
    const visit = await openPage(query)
    expect(visit.record).toMatchObject({
      ...TODAYS_DATES,
      ...ZHANG,
      flupDocId: 'D3',
      checkDate: '2024-03-05',
    })
    // Even a query of type 'edit' counts as a new visit here, since nothing has been recorded in
    // the row yet.
    expect(visit.isEditing.value).toBe(false)
    // The due visit must not be offered as an earlier visit, because it contains no findings.
    expect(visit.history.visits.value).toEqual([])
    visit.form.fill({ ...completeVisit, ...TODAYS_DATES, ...ZHANG })
    await visit.save()
    const storedRows = await findModel<{ data: string }>('followUp', 'certNumId = ?', [ZHANG.certNumId])
    // The array has one element and lengths must match, so the planned row is gone and doesn’t
    // remain beside the saved one.
    expect(storedRows).toMatchObject([{ followupDate: Date.parse('2024-03-05'), uploadStatus: '未上传' }])
    const savedVisit = JSON.parse(storedRows[0]!.data)
    // The disease class comes from the archive, not from the outdated 05 of the plan, and the mark
    // of a planned visit is removed. If it stayed, the saved visit could be taken for a due one
    // again.
    expect([savedVisit.specPopClass, savedVisit.firstFollowUp]).toEqual(['06', undefined])
    expect(readSpecialArchives('gxyMindList')).toMatchObject([ZHANG])
  })

  it('treats an uploaded visit without a date as a stored visit, not as a due one', async () => {
    // Looks like a due visit, with the mark and without a date, but has a server identifier. That
    // identifier has to decide, or the page would replace a visit that the server already holds.
    const uploadedVisit = { ...ZHANG, id: 'S9', firstFollowUp: true, followupDate: null }
    await addVisit(9, uploadedVisit, { itemId: 'S9', followupDate: null })
    expect((await openPage({ type: 'edit', id: 9 })).isEditing.value).toBe(true)
  })

  it('reuses the server identifiers of a deleted visit of the same day', async () => {
    // Downloaded dates include a time.
    const followupDate = '2024-03-05 00:00:00'
    // A date with a time in this form is parsed as local time, so the column holds local midnight:
    // in Shanghai that is 16:00 UTC on 4 March. The search for the deleted visit must therefore
    // compare days, not raw column values.
    await addVisit(7, { ...latestVisit, id: 'S7', followupDate }, { itemId: 'S7', is_deleted: 1 })
    const visit = await openPage({ type: 'create', id: 2 })
    // Empties the drug list, although the deleted visit still has drug 88 on the server.
    visit.form.fill({ systolicPress: '130', diastolicPress: '80', hyptensFollowUpCurdrugstatList: [] })
    await visit.save()
    // `IS NOT 1` also accepts rows in which the flag is null, which `<> 1` would skip in SQL.
    const savedRows = await sqlModel<{ itemId: string; data: string }>(
      'SELECT itemId, data FROM followUp WHERE followupDate = ? AND is_deleted IS NOT 1',
      [Date.parse('2024-03-05')],
    )
    expect(savedRows).toMatchObject([{ itemId: 'S7' }])
    // The saved visit takes over S7 and V1 so that the server updates its copy instead of getting
    // a duplicate. Drug 88 is recorded for removal, because the server knows it from the deleted
    // visit.
    expect(JSON.parse(savedRows[0]!.data)).toMatchObject({
      ...{ id: 'S7', visitId: 'V1', systolicPress: '130' },
      ...{ hyptensFollowUpCurdrugstatList: [], removeMedicineRecordIds: '88,' },
    })
  })

  it('reuses the row of a deleted visit if its upload is unanswered', async () => {
    const followupDate = '2024-03-05'
    // This visit has no server identifier and was never confirmed as uploaded, so its row ID is
    // the one thing by which it can be recognised.
    await addVisit(7, { ...LI, followupDate, weight: '99' }, { uploadStatus: '未上传', is_deleted: 1 })
    // Records that row 7 was sent without an answer. This sets it apart from a deleted visit that
    // never left the device.
    await saveUploadAttempts('followUp', [{ id: 7, sent: {}, fields: [] }])
    const visit = await openPage({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '130', diastolicPress: '80' })
    await visit.save()
    // The server may already know the visit by this row ID.
    expect((await readRows()).at(-1)).toMatchObject({ id: 7, form: { weight: '70', systolicPress: '130' } })
  })

  it('deletes interrupted forms for the same resident and day when a visit is first saved, but not when it is saved again', async () => {
    const route = 'pages/demo/fang/heightVisit'
    // Writes the form straight into storage. The visit date lies in the opened record and the
    // resident’s number at the top level, and these two values decide which forms a save deletes.
    const storeInterruptedForm = (key: string, { certNumId }: FormRecord, followupDate: string) => {
      const opened = { record: { followupDate } }
      const interruptedForm = { key, route, certNumId, opened, changes: { record: { systolicPress: '141' } } }
      platform.storage.set(key, interruptedForm)
    }
    storeInterruptedForm('interrupted:1', LI, '2024-03-05')
    storeInterruptedForm('interrupted:2', LI, '2024-03-04')
    storeInterruptedForm('interrupted:3', ZHANG, '2024-03-05')
    // Creates a visit for LI on 5 March, which matches the first of the three stored forms.
    const visit = await openPage({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '139', diastolicPress: '75' })
    await visit.save()
    const readInterruptedKeys = () => readInterruptedForms().map(({ key }) => key)
    // The form for 4 March and the one for ZHANG may hold work that hasn’t been saved anywhere, so
    // they have to remain.
    expect(readInterruptedKeys()).toEqual(['interrupted:3', 'interrupted:2'])
    storeInterruptedForm('interrupted:4', LI, '2024-03-05')
    visit.record.systolicPress = '138'
    await visit.save()
    // Checks for this key alone, because the outcome for the other forms was settled by the first
    // save.
    expect(readInterruptedKeys()).toContain('interrupted:4')
  })

  it('refuses to change a visit’s date to a day on which the resident has another visit', async () => {
    const visit = await openPage({ type: 'create', id: 2 })
    Object.assign(visit.record, { systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    // Moves the visit, by now row 3, to the day of row 2. Merging is reserved for a visit that is
    // saved for the first time; here it would join two stored rows, so the save is refused.
    visit.record.followupDate = '2024-02-01'
    await visit.save()
    expect(testPlatform.feedback.toasts.at(-1)).toBe('该日期已存在随访记录，请修改随访日期')
    expect((await readRows()).map(({ form }) => form.followupDate)).toEqual([
      '2023-11-01',
      '2024-02-01',
      '2024-03-05',
    ])
    // A free day is accepted right away, which shows that the refusal left the page usable and
    // still tied to its row.
    visit.record.followupDate = '2024-02-02'
    await visit.save()
    expect(testPlatform.feedback.toasts.at(-1)).toBe('保存成功')
  })
})

describe('with a stored visit', () => {
  // Row 1 holds LI’s visit of 1 February 2024 without `id` and `visitId`, and the real clock runs,
  // so this visit belongs to an earlier day.
  const testPlatform = useStoredVisit()

  it('keeps server identifiers that arrive while the visit is edited', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    // Simulates an upload that finishes while the page is open: the row receives its identifiers,
    // but the form has already loaded empty ones.
    await editModel('followUp', 'id = ?', { data: JSON.stringify(latestVisit) }, [1])
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form).toMatchObject({ ...serverValues, weight: '71' })
  })

  it('keeps all digits of identifiers that are stored as numbers', async () => {
    // 1305008430055772160 is too large for an exact JavaScript number. The text replacement puts
    // it into the JSON unquoted, the form in which precision could get lost on reading.
    const data = JSON.stringify({ ...latestVisit, id: 'ID' }).replace('"ID"', '1305008430055772160')
    await editModel('followUp', 'id = ?', { data }, [1])
    const visit = await openPage({ type: 'edit', id: 1 })
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form.id).toBe('1305008430055772160')
  })

  it('refuses to save into a row that was deleted meanwhile', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    // Marks the row as deleted behind the page’s back. The save must notice this itself, since the
    // form was loaded while the row was still valid.
    await editModel('followUp', 'id = ?', { is_deleted: 1 }, [1])
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form.weight).toBe('70')
    expect(testPlatform.feedback.toasts).toEqual(['保存失败:这条随访已不存在，可能已被删除'])
  })

  // “new” leaves LI’s row alone and restarts the form with ZHANG’s latest values, such as the
  // weight of 55. “same” hands the row over to ZHANG with its weight of 70. “cancel” puts LI back
  // into the form, including the field that was emptied.
  it.each([
    ['new', [LI.certNumId], { ...ZHANG, weight: '55', hyptensFollowUpCurdrugstatList: [] }],
    ['same', [ZHANG.certNumId], { ...ZHANG, weight: '70' }],
    ['cancel', [LI.certNumId], { ...LI, infoNum: 'L1', weight: '70' }],
  ])(
    'asks before reassigning a visit to another resident, and follows the answer “%s”',
    async (answer, residents, record) => {
      await addVisit(2, { ...ZHANG, weight: '55', followupDate: '2024-01-05' })
      const visit = await openPage({ type: 'edit', id: 1 })
      // Changes the resident and empties `infoNum` at once, as choosing another resident would.
      // After “cancel” both have to return, not just the name and number.
      visit.form.fill({ ...ZHANG, infoNum: '' })
      testPlatform.feedback.answers = [answer]
      await visit.save()
      // Leaves out ZHANG’s own earlier visit, so that the list shows who owns the edited row after
      // the save.
      const savedRows = (await readRows()).filter(({ id }) => id !== 2)
      expect(savedRows.map(({ certNumId }) => certNumId)).toEqual(residents)
      expect(visit.record).toMatchObject(record)
    },
  )

  // Reassigning has to separate what was found today from what was carried over from the wrong
  // resident. The first resident brings values of an earlier visit, the second is LI with a
  // corrected number, for whom nothing changes, and the third has no visits, so carried-over
  // values become empty. The expected 21.48 is 55 / 1.6².
  it.each([
    [
      'another resident, and replaces carried-over values by those of the latest visit',
      ZHANG,
      {
        ...{ systolicPress: '151', height: '160', weight: '55', bodyMassIndex: '21.48' },
        ...{ motionFrequency: '5', exerDura: '1', dailySmokingNum: '0', sltIntake: '' },
        ...{ otherSigns: '胸片', checkDate: '2024-01-20', auxiExam: '' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    ],
    [
      'the same resident with a corrected ID number, and keeps all values',
      { ...LI, certNumId: '110119194803150131' },
      {
        ...{ systolicPress: '151', weight: '70', height: '1', sltIntake: '1', motionFrequency: '5' },
        ...{ otherSigns: '胸片', checkDate: '2024-01-20', auxiExam: '眼底出血' },
      },
    ],
    [
      'a resident without visits, and clears carried-over values',
      WANG,
      { systolicPress: '151', weight: '', sltIntake: '', visitUnit: 'U1' },
    ],
  ])('reassigns a visit to %s', async (_, newResident, expectedValues) => {
    const bodyAndHabits = {
      height: '160',
      weight: '55',
      bodyMassIndex: '21.48',
      dailySmokingNum: '0',
      sltIntake: '',
    }
    const drugs = { hyptensFollowUpCurdrugstatList: [{ medicineId: '7', drugName: '缬沙坦' }] }
    // ZHANG’s latest visit. Its `exerDura` of 40 is not expected in the result: that field stays
    // at '1' beside the entered `motionFrequency` of '5', because the two describe one habit
    // together.
    await addVisit(2, {
      ...completeVisit,
      ...ZHANG,
      ...bodyAndHabits,
      ...drugs,
      exerDura: '40',
      followupDate: '2024-01-05',
    })
    const enteredValues = { systolicPress: '151', diastolicPress: '95', motionFrequency: '5' }
    const dates = { followupDate: '2024-03-05', nextFlupDate: '2024-06-05' }
    const finding = { otherSigns: '胸片', checkDate: '2024-01-20' }
    // The edited visit mixes values that equal LI’s earlier visit with others that differ from it,
    // such as a pressure of 151 or a `motionFrequency` of '5'.
    await addVisit(3, {
      ...latestVisit,
      reasonRef: '',
      refHosp: '',
      isRef: '',
      ...enteredValues,
      ...finding,
      ...dates,
    })
    // Serves as the comparison for row 3. The finding is the same in both, but the examination
    // date is 5 January here and 20 January there, so the finding counts as entered and is kept
    // for ZHANG.
    await addVisit(4, { ...latestVisit, ...finding, checkDate: '2024-01-05', followupDate: '2024-02-03' })
    // Provides the unit U1 that is expected for WANG, who has no earlier visit from which it could
    // be taken.
    useAppStore().signBookData = { hosNameCode: 'U1' }
    const { form, save } = await openPage({ type: 'edit', id: 3 })
    const importedValues = {
      auxiExam: '眼底出血',
      hyptensFollowUpCurdrugstatList: [{ drugName: '阿司匹林' }],
    }
    const origin = { text: '', day: '2024-01-05' }
    // Marks the two values as imported from an earlier day. They belong to the previous resident,
    // so they go when the resident changes but stay when just the number is corrected.
    form.fill(importedValues, { auxiExam: origin, hyptensFollowUpCurdrugstatList: origin })
    form.fill(newResident)
    testPlatform.feedback.answers = ['same']
    await save()
    // The reassignment has cleared required values, so the save asks for them.
    if (newResident === ZHANG) expect(testPlatform.feedback.toasts.at(-1)).toContain('摄盐')
    // `expectedValues` comes last and overrides the rest. The dates and the identifier S1 stay in
    // each case, because the row itself remains the same visit.
    expect(form.record).toMatchObject({ ...newResident, ...dates, id: 'S1', ...expectedValues })
  })

  it('replaces the finding “无” by the new resident’s finding when a visit is reassigned, even if the examination date was changed', async () => {
    const zhangsFinding = { otherSigns: '心电图异常', checkDate: '2024-01-04' }
    const visitWithoutFinding = { ...latestVisit, otherSigns: '无' }
    await addVisit(2, { ...visitWithoutFinding, ...ZHANG, ...zhangsFinding })
    await addVisit(3, { ...visitWithoutFinding, followupDate: '2024-02-03', checkDate: '2024-02-03' })
    // The examination date is one day after the visit and differs from the earlier one, which
    // would normally mark a finding as entered. “无” is no finding worth keeping, so ZHANG’s
    // finding must replace it together with its date.
    await addVisit(4, { ...visitWithoutFinding, followupDate: '2024-03-04', checkDate: '2024-03-05' })
    const { form, save } = await openPage({ type: 'edit', id: 4 })
    testPlatform.feedback.answers = ['same']
    form.fill(ZHANG)
    await save()
    expect(form.record).toMatchObject({ ...ZHANG, ...zhangsFinding })
  })

  it('keeps the drugs entered today when a visit is reassigned twice', async () => {
    const createDrugs = (...names: string[]) => ({
      hyptensFollowUpCurdrugstatList: names.map((drugName) => ({ drugName })),
    })
    const earlierVisit = { ...latestVisit, followupDate: '2024-01-05' }
    // LI’s earlier visit contains 氨氯地平, so this drug counts as carried over even though it is
    // entered again below.
    await addVisit(2, earlierVisit)
    await addVisit(3, { ...earlierVisit, ...ZHANG, ...createDrugs('缬沙坦') })
    await addVisit(4, { ...earlierVisit, ...WANG, ...createDrugs('螺内酯') })
    const { form, save } = await openPage({ type: 'edit', id: 1 })
    form.fill(createDrugs('氨氯地平', '硝苯地平'))
    // The answer has to be supplied anew in each pass, since each change of the resident asks
    // once. The second pass must drop what the first one brought in from ZHANG.
    for (const resident of [ZHANG, WANG]) {
      testPlatform.feedback.answers = ['same']
      form.fill(resident)
      await save()
    }
    // 硝苯地平 is the one drug that no earlier visit of LI has, so it survives both changes. 螺内酯 comes
    // from WANG’s visit, and ZHANG’s 缬沙坦 is gone.
    expect(form.record).toMatchObject({ ...WANG, ...createDrugs('硝苯地平', '螺内酯') })
  })

  it('keeps entered values and clears imported ones when the resident of a new visit changes', async () => {
    const { form, record } = await openPage({})
    // Imitates entering a resident: the state is set to undecided, and the helper waits until the
    // page has resolved it. Without the wait, the next step could run before the page has reacted.
    const enterResident = async (resident: FormRecord) => {
      form.fill(resident)
      form.state.undecided = true
      form.state.named = {}
      await vi.waitFor(() => expect(form.state.undecided).toBe(false))
    }
    await enterResident(LI)
    // The weight gets an origin in February and the pressure gets none. That difference makes the
    // first imported and the second entered.
    form.fill({ systolicPress: '151', weight: '70' }, { weight: { text: '2月1日', day: '2024-02-01' } })
    testPlatform.feedback.answers = ['same']
    await enterResident(ZHANG)
    expect(record).toMatchObject({ ...ZHANG, systolicPress: '151', weight: '' })
  })

  it('refuses to reassign a visit to a resident who already has one on that day', async () => {
    // Uses the date of LI’s visit, so after the reassignment ZHANG would have two visits on 1
    // February.
    await addVisit(2, { ...ZHANG, followupDate: latestVisit.followupDate })
    const visit = await openPage({ type: 'edit', id: 1 })
    visit.form.fill(ZHANG)
    testPlatform.feedback.answers = ['same']
    await visit.save()
    expect(testPlatform.feedback.toasts).toEqual(['该日期已存在随访记录，请修改随访日期'])
    // Both rows keep their resident: the answer “same” confirms the change, but the check of the
    // day still stops the save.
    expect(await readRows()).toMatchObject([LI, ZHANG].map(({ certNumId }) => ({ certNumId })))
  })

  it.each([
    ['create', { ...ARCHIVE_AFTER_MOVE, sex: '2' }],
    ['edit', { currentAdd: '东岭村8组', divisionId: 'g1', specPopClass: '05' }],
  ])(
    'updates the resident’s details from the archive in new visits, but not in stored ones: %s',
    async (type, expectedDetails) => {
      const storedVisit = {
        ...latestVisit,
        currentAdd: '东岭村8组',
        divisionId: 'g1',
        specPopClass: '05',
        sex: '2',
      }
      // Stores the old address, division and class in the visit, so that each one differs from the
      // archive and an update can be recognised.
      await editModel('followUp', 'id = ?', { data: JSON.stringify(storedVisit) }, [1])
      // Splits the archive values, because the address is kept in the profile’s JSON while the
      // rest goes into columns.
      const { currentAdd, ...columns } = ARCHIVE_AFTER_MOVE
      await addModel('profile', { ...LI, ...columns, data: JSON.stringify({ currentAdd }) })
      const visit = await openPage({ type, id: 1 })
      visit.form.fill({ systolicPress: '142', diastolicPress: '88' })
      await visit.save()
      // For 'create' the last row is the new visit, for 'edit' it is the stored one. The entered
      // pressure of 142 confirms that the save has reached it.
      expect((await readRows()).at(-1)!.form).toMatchObject({ systolicPress: '142', ...expectedDetails })
    },
  )

  it('saves the resident’s current name from the archive', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    // Adding the profile after opening the page makes sure that the name is looked up when saving.
    // The number stays the same, so this isn’t a change of the resident.
    await addModel('profile', { ...LI, residentName: '李秀兰', data: '{}' })
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form).toMatchObject({ residentName: '李秀兰', weight: '71' })
  })

  // The columns are typed values, the doctor’s answer, the number of questions and the resulting
  // weight: 55 from ZHANG’s visit after a restart, or 70 if the copy of LI’s visit is kept.
  it.each([
    ['at once if nothing was typed', {}, 'new', 0, '55'],
    ['after asking about typed values', { rate: '99' }, 'new', 1, '55'],
    ['unless the doctor cancels', { rate: '99' }, 'cancel', 1, '70'],
  ])(
    'restarts a copied visit when the doctor enters another resident, %s',
    async (_, typedValues, answer, questionCount, expectedWeight) => {
      await addVisit(2, { ...ZHANG, weight: '55', followupDate: '2024-01-05' })
      const visit = await openPage({ type: 'create', id: 1 })
      visit.form.fill(typedValues)
      testPlatform.feedback.answers = [answer]
      // Takes the second of the resident’s fields by its position, so this line depends on the
      // order of `residentFields`.
      const [, idNumberField] = residentFields
      idNumberField!.settle?.(visit.form, ZHANG.certNumId)
      // `settle` isn’t awaited and the page reacts later, so the checks are repeated until they
      // pass.
      await vi.waitFor(() => {
        expect(testPlatform.feedback.questions).toHaveLength(questionCount)
        expect(visit.record.certNumId).toBe(answer === 'new' ? ZHANG.certNumId : LI.certNumId)
        expect(visit.record.weight).toBe(expectedWeight)
      })
    },
  )

  it('keeps the next date empty after care has ended', async () => {
    useAppStore().setOptions = { isAutoAddVisit: true }
    const visit = await openPage({ type: 'edit', id: 1 })
    const endedCare = { visitEffect: '3', nextFlupDate: '' }
    // The order is essential: the class first changes while care continues, then care ends with an
    // empty date, and finally the class changes once more. That last change is the one that could
    // wrongly fill in a date.
    for (const changedValues of [{ followupClass: '2' }, endedCare, { followupClass: '1' }]) {
      visit.form.fill(changedValues)
      await nextTick()
    }
    await visit.save()
    const [row] = await sqlModel<object>('SELECT nextFlupDate FROM followUp')
    // The column holds an empty string, not null or a number, so it agrees with the empty date in
    // the form.
    expect(row).toEqual({ nextFlupDate: '' })
    expect((await openPage({ type: 'edit', id: 1 })).record.nextFlupDate).toBe('')
  })

  it('has no unsaved changes after the doctor looked at an earlier visit', async () => {
    // This visit has just three values. If showing it merged them into the edited record, many
    // more would remain and the comparison below would fail.
    await addVisit(2, { ...LI, weight: '75' })
    const { record, history } = await openPage({ type: 'edit', id: 1 })
    await history.view(2)
    expect(record).toEqual({ ...LI, weight: '75' })
    // Without an argument, `view` returns to the edited visit.
    await history.view()
    expect(record.weight).toBe('70')
    // Showing another visit replaces the values of the form for a while. The guard must compare
    // the edited visit, or leaving the page would trigger a needless question.
    expect(findPageGuard({ key: 1 })?.hasUnsavedChanges()).toBe(false)
  })

  it('saves the edited visit, not the earlier one that is shown', async () => {
    const earlierVisit = { ...latestVisit, followupDate: '2023-11-01' }
    await addVisit(2, earlierVisit)
    const { record, history } = await openPage({ type: 'edit', id: 1 })
    for (const [systolicPress, message, storedPressure] of [
      ['', '收缩压不能为空', '130'],
      ['142', '保存成功', '142'],
    ] as const) {
      // In the second pass this line relies on the form showing the edited visit again after the
      // refused save; otherwise 142 would end up in visit 2.
      record.systolicPress = systolicPress
      await history.view(2)
      // Saves the visit like the button “保存后退出”.
      await findPageGuard({ key: 1 })?.save()
      expect(testPlatform.feedback.toasts.at(-1)).toBe(message)
      // The order of `readRows` depends on the last change, so the rows are looked up by ID.
      const recordsById = Object.fromEntries((await readRows()).map(({ id, form }) => [id, form]))
      expect(recordsById).toMatchObject({
        1: { followupDate: '2024-02-01', systolicPress: storedPressure },
        2: earlierVisit,
      })
    }
  })

  it('applies a reading to the edited visit and updates its class after an earlier visit was shown', async () => {
    useAppStore().setOptions = { followupClass: { value: true, systolicPress: 140, systolicPress1: 140 } }
    // The real clock runs in this group, so the visit needs the current day. For an earlier day
    // the reading would merely be suggested.
    await addVisit(2, { ...latestVisit, followupDate: today() })
    const { record, history } = await openVisitWithMonitor({ type: 'edit', id: 2 })
    await history.view(1)
    sendReading(151)
    // A reading from the monitor’s memory may belong to another resident.
    sendReading(188, 0)
    // While visit 1 is shown, its pressure of 130 must not change: the reading belongs to the
    // visit being edited.
    expect(record.systolicPress).toBe('130')
    await history.view()
    // After the return the reading of 151 appears and leads to class 2, as it exceeds the limit of
    // 140. The 188 with the start of 0 is ignored, and the rate stays '1' because the reading
    // contains none.
    await vi.waitFor(() =>
      expect(record).toMatchObject({ systolicPress: '151', rate: '1', followupClass: '2' }),
    )
  })

  it('restores the agreed next date when the retyped blood pressure leads to the same class', async () => {
    const followupClass = { value: true, systolicPress: 140, systolicPress1: 140 }
    useAppStore().setOptions = { isAutoAddVisit: true, followupClass }
    // The agreed date of 9 February is deliberately not one that the form would calculate, so it
    // can be told apart from a derived date.
    const storedValues = { systolicPress: '151', followupClass: '2', nextFlupDate: '2024-02-09' }
    await addVisit(2, { ...latestVisit, ...storedValues })
    const { form, record } = await openPage({ type: 'edit', id: 2 })
    const { field } = findField(form.definition, 'systolicPress')!
    const nextDates = []
    // Typing passes through an intermediate value: '1' is below the limit and moves the next date
    // to 1 May, three months after the visit. At 142 the class is 2 again, as stored, so 9
    // February returns. At 132 the date changes to 1 May once more.
    for (const typedPressure of ['1', '142', '132']) {
      form.set(field, 'systolicPress', typedPressure, 'input')
      await nextTick()
      nextDates.push(record.nextFlupDate)
    }
    expect(nextDates).toEqual(['2024-05-01', '2024-02-09', '2024-05-01'])
  })

  it('suggests a reading for a visit of an earlier day instead of filling it in', async () => {
    // Visit 1 dates from 1 February 2024, so a reading taken now can’t simply be assumed to belong
    // to it.
    const { form, record } = await openVisitWithMonitor({ type: 'edit', id: 1 })
    sendReading(151)
    expect(record.systolicPress).toBe('130')
    // The value enters the form only when the doctor accepts the suggestion.
    form.suggestions.systolicPress!.take()
    expect(record.systolicPress).toBe('151')
  })

  it('suggests the newest reading, or the last one to arrive if they are less than a minute apart', async () => {
    const { form } = await openVisitWithMonitor({ type: 'edit', id: 1 })
    // The readings arrive in the order 151, 152, 153 and were measured 0, 40 and 160 seconds ago.
    // The second is 40 seconds older than the first, which is under a minute, so the later arrival
    // wins. The third is 120 seconds older than the second, so 152 stays.
    const suggestedValues = [0, 40, 160].map((secondsAgo, i) => {
      sendReading(151 + i, 0, Date.now() - secondsAgo * 1_000)
      return form.suggestions.systolicPress?.text.split(' ').at(-1)
    })
    expect(suggestedValues).toEqual(['151/90', '152/90', '152/90'])
  })

  it('keeps typed values when a reading arrives', async () => {
    const { form, record } = await openVisitWithMonitor({ type: 'create', ...LI })
    // Types a value and leaves the field, because both steps belong to an entry by hand.
    const enterValue = (key: string, text: string) => {
      const { field } = findField(form.definition, key)!
      form.set(field, key, text, 'input')
      form.blur(field, text)
    }
    enterValue('rate', '72')
    sendReading(151)
    // The empty pressure is filled in, while the typed rate stays.
    expect(record).toMatchObject({ systolicPress: '151', rate: '72' })
    enterValue('systolicPress', '142')
    sendReading(160)
    expect(record.systolicPress).toBe('142')
    // The later reading isn’t lost: the typed 142 remains in the field, and 160/90 is offered
    // beside it.
    expect(form.suggestions.systolicPress?.text).toContain('160/90')
  })

  it('lists the replaced readings beside the blood pressure until the doctor enters another resident', async () => {
    const { form } = await openVisitWithMonitor({ type: 'create', ...LI })
    // Collects the text after “上次” following each reading. The first replaces nothing, the
    // repeated 152 adds no entry, and the list puts the newest first. After 185 it would have four
    // entries, so the oldest, 141, drops out.
    const replacedReadings = [141, 152, 152, 163, 174, 185].map((pressure) => {
      sendReading(pressure)
      return describeValueOrigin(form, 'systolicPress').split('上次 ')[1]
    })
    expect(replacedReadings).toEqual([undefined, '141', '141', '152、141', '163、152、141', '174、163、152'])
    expect(describeValueOrigin(form, 'rate')).not.toContain('上次')
    form.fill(ZHANG)
    // Naming the resident in the state starts the page’s handling of the change; filling in the
    // values alone doesn’t state who was chosen.
    form.state.named = ZHANG
    testPlatform.feedback.answers = ['new']
    await vi.waitFor(() => expect(form.record.systolicPress).toBe(''))
    sendReading(142)
    // The earlier readings belong to LI and must not appear beside the first reading for ZHANG.
    expect(describeValueOrigin(form, 'systolicPress')).not.toContain('上次')
  })

  it('suggests a reading that started before the resident changed, instead of filling it in', async () => {
    const { form, record } = await openVisitWithMonitor({ type: 'create', ...LI })
    form.fill(ZHANG)
    form.state.named = ZHANG
    // Waits for the message about the change, so that the switch is complete before the readings
    // arrive.
    await vi.waitFor(() => expect(testPlatform.feedback.toasts.at(-1)).toContain('已换成'))
    // This measurement began 30 seconds ago, when the form still belonged to LI, so it may be LI’s
    // pressure. The next one starts after the change and is filled in directly.
    sendReading(151, Date.now() - 30_000)
    expect(record.systolicPress).toBe('')
    expect(form.suggestions.systolicPress?.text).toMatch(/^\d\d:\d\d 鱼跃血压计测得 151\/90$/)
    sendReading(142)
    expect(record).toMatchObject({ ...ZHANG, systolicPress: '142' })
  })

  it.each(['new', 'cancel'])(
    'suggests a reading that arrives while the doctor is asked about the changed resident: %s',
    async (answer) => {
      const { form, record } = await openVisitWithMonitor({ type: 'create', ...LI })
      // The typed rate makes the page ask before it restarts the form, and this question provides
      // the moment that the test needs.
      form.fill({ ...ZHANG, rate: '99' })
      // Sends the reading from within the question, before the answer is returned. At that moment
      // it is still open to whom the form belongs, so the reading is just suggested, whichever
      // answer follows.
      vi.spyOn(platform.feedback, 'decide').mockImplementation(async () => {
        sendReading(151)
        return answer
      })
      form.state.named = ZHANG
      await vi.waitFor(() => expect(form.suggestions.systolicPress).toBeDefined())
      expect(record.systolicPress).toBe('')
    },
  )

  it('suggests a reading that arrives during a save instead of filling it in', async () => {
    await addVisit(2, { ...latestVisit, followupDate: today() })
    const { form, record, save } = await openVisitWithMonitor({ type: 'edit', id: 2 })
    // The promise is deliberately not awaited yet, so that the reading arrives while the save is
    // running.
    const savePromise = save()
    sendReading(151)
    await savePromise
    await vi.waitFor(() => expect(form.suggestions.systolicPress).toBeDefined())
    // A suggestion is no change. If the reading had slipped into the form during the save, the
    // page would either store a value that the doctor hasn’t seen or report unsaved changes.
    expect(findPageGuard({ key: 1 })?.hasUnsavedChanges()).toBe(false)
    form.suggestions.systolicPress!.take()
    expect(record.systolicPress).toBe('151')
    // Accepting the suggestion is a real change, so the next save has to store it.
    await save()
    expect((await readRows()).find(({ id }) => id === 2)!.form.systolicPress).toBe('151')
  })

  it('creates no special archive for a resident with earlier visits, even if the form was opened without a resident', async () => {
    // Without a resident, the page can’t look up earlier visits when it opens. The check for a
    // first visit therefore has to be made for the resident who is entered later.
    const visit = await openPage({})
    visit.form.fill({ ...completeVisit, ...LI, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    // Two rows prove that the visit was really saved, so the missing archive isn’t just the result
    // of a refused save.
    expect(await readRows()).toHaveLength(2)
    expect(platform.storage.get('gxyMindList')).toBeUndefined()
  })

  it('creates no special archive if the doctor cancels the change of the resident', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    visit.form.fill({ certNumId: ZHANG.certNumId })
    testPlatform.feedback.answers = ['cancel']
    // Requesting the archive asks about the changed resident as a save does. The answer “cancel”
    // must stop it before anything is stored, and the old number returns to the form.
    await visit.createSpecialArchive?.()
    expect(platform.storage.get('gxyMindList')).toBeUndefined()
    expect(visit.record.certNumId).toBe(LI.certNumId)
  })

  it('replaces an uploaded special archive only if the doctor asks for it', async () => {
    // Records that the server has ZHANG’s archive. The first visit would otherwise create one by
    // itself.
    markSpecialArchivesSent('gxyMindList', [ZHANG.certNumId])
    const visit = await openPage({ type: 'create', ...ZHANG })
    visit.form.fill({ ...completeVisit, ...ZHANG, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    expect(readSpecialArchives('gxyMindList')).toEqual([])
    // An explicit request does create the archive, and the message tells the doctor that the
    // platform already has one.
    await visit.createSpecialArchive?.()
    expect(readSpecialArchives('gxyMindList')).toMatchObject([ZHANG])
    expect(testPlatform.feedback.toasts.at(-1)).toContain('平台上已有这份专档')
  })

  it('creates a special archive with the first visit, and keeps the doctor’s changes to it when the visit is saved again', async () => {
    const visit = await openPage({ type: 'create', ...ZHANG })
    visit.form.fill({ ...completeVisit, ...ZHANG, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    const readArchives = () => JSON.parse(platform.storage.get('gxyMindList') as string) as FormRecord[]
    expect(readArchives()).toMatchObject([
      { ...ZHANG, systolicPress: '130', checkoutSrc: '1', uploadStatus: '2' },
    ])

    // Stands for changes that the doctor makes in the archive. The empty `createPer` is part of
    // them: a cleared value has to be respected like a filled one.
    const editedValues = { checkoutSrc: '3', familyHistroy: '父亲', createName: '李国栋', createPer: '' }
    platform.storage.set('gxyMindList', [{ ...readArchives()[0], ...editedValues }])
    // Signs in a doctor between the two saves, so that a name and number exist which the second
    // save could wrongly write over the edited values.
    useAppStore().userInfo = { doctorInfo: { name: '陈医生', doctorNo: 'D1' } }
    visit.record.systolicPress = '135'
    await visit.save()
    // The pressure follows the visit to 135, while the edited values stay as they are.
    expect(readArchives()).toMatchObject([{ ...ZHANG, systolicPress: '135', ...editedValues }])
  })

  it('corrects the ID number in the special archive together with the visit', async () => {
    // Cuts the number to its first 15 characters, so the visit and its archive are first stored
    // under a wrong number.
    const residentWithTypo = { ...ZHANG, certNumId: ZHANG.certNumId.slice(0, 15) }
    const visit = await openPage({ type: 'create', ...residentWithTypo })
    visit.form.fill({
      ...completeVisit,
      ...residentWithTypo,
      followupDate: '2024-03-05',
      nextFlupDate: '2024-06-05',
    })
    await visit.save()
    visit.form.fill(ZHANG)
    testPlatform.feedback.answers = ['same']
    await visit.save()
    // Exactly one archive is expected. If the save looked it up by the new number alone, it would
    // leave the one with the typing error behind.
    expect(JSON.parse(platform.storage.get('gxyMindList') as string)).toMatchObject([ZHANG])
  })
})
