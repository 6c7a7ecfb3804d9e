/** Opens stored, copied and blank visits, and those converted from visits for other diseases. */
import { describe, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { type FormRecord, findField } from '@/forms/types'
import type { PageQuery } from '@/platform'
import { useAppStore } from '@/store/app'
import {
  addVisit,
  LI,
  latestVisit,
  NEW_VISIT_DATES,
  openPage,
  readRows,
  TIME_ZONES,
  useEarlierVisits,
  ZHANG,
} from './testing'

// The suite repeats for each zone in TIME_ZONES, so an expected day such as 2024-02-01 must not
// shift with the local offset.
describe.each(TIME_ZONES)('in %s', (zone) => {
  useEarlierVisits(zone)

  // Builds the query that converts a visit for another disease. The weight is given as
  // currentWeight and has to arrive as weight, hence the “66” in many expectations. `data` is
  // spread last, so a test can override the resident or the weight.
  const createSwitchQuery = (data: object) => ({
    type: 'switch',
    data: { ...LI, currentWeight: '66', ...data },
  })

  // The records list just the fields that matter, because toMatchObject ignores the others.
  // isEditing tells whether a stored visit was opened: a conversion dated 2024-02-01 meets the
  // stored visit of that day and gives true, while 2024-02-02 starts a new one and gives false.
  // There the next visit falls three months later, and the body mass index comes from the
  // converted weight and height: 66 / 1.65² = 24.24.
  it.each<[what: string, query: PageQuery, isEditing: boolean, record: FormRecord]>([
    ['a stored visit', { type: 'edit', id: 2 }, true, latestVisit],
    [
      'a copy of the selected visit',
      { type: 'create', id: 2 },
      false,
      {
        ...NEW_VISIT_DATES,
        ...{ systolicPress: '', weight: '70', photo: '', flupDocId: 'D2', flupDoc: '陈秀兰' },
        ...{ reasonRef: '', refHosp: '', isRef: '' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '氨氯地平' }],
      },
    ],
    [
      'a copy of the resident’s latest visit',
      { type: 'create', ...LI },
      false,
      { ...NEW_VISIT_DATES, ...LI, weight: '70' },
    ],
    [
      'a blank visit for a resident without earlier ones',
      { type: 'create', ...ZHANG },
      false,
      { ...ZHANG, followupDate: '' },
    ],
    ['a blank visit without a resident', {}, false, { ...NEW_VISIT_DATES, certNumId: '', flupDocId: 'D1' }],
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
        ...NEW_VISIT_DATES,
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
      { ...NEW_VISIT_DATES, weight: '70' },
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
      { ...NEW_VISIT_DATES, systolicPress: '', weight: '66' },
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
      { ...NEW_VISIT_DATES, ...ZHANG, flupDocId: 'D3', flupDoc: '', visitEffect: '', noVisitReason: '' },
    ],
  ])('opens %s', async (_what, query, isEditing, expectedValues) => {
    // The list has to be cached before the page opens. It has D2 under the name that the copied
    // visit expects, but not D3, whose visit ends up with an empty flupDoc. D7 isn't listed either
    // and keeps the name that came with the converted data.
    setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
    const visit = await openPage(query)
    expect(visit.record).toMatchObject(expectedValues)
    expect(visit.isEditing.value).toBe(isEditing)
  })

  // The diabetes visit has class “1”, which neither case expects, so a class that was merely
  // copied would fail. With 150 against the systolic limit of 140 the class becomes “2”; without a
  // blood pressure it is empty instead of falling back to “1”.
  it.each([
    ['150', '2'],
    ['', ''],
  ])(
    'determines the class of a converted visit from its blood pressure "%s", not from the diabetes visit',
    async (pressure, expectedClass) => {
      const classLimits = { value: true, systolicPress: 140, diastolicPress: 90 }
      // The limits must be in the store before the conversion, because the class is already worked
      // out when the page has opened.
      useAppStore().toSetOptions({ followupClass: classLimits })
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

  // Three outcomes that differ in visitEffect, so that the merged record shows which visit has
  // won.
  const MET_VALUES = { visitEffect: '1', followupMeth: '2', flupDocId: 'D7', flupDoc: '' }
  const MISSED_VALUES = { visitEffect: '2', noVisitReason: '4', followupMeth: '3' }
  const ENDED_CARE_VALUES = { ...MISSED_VALUES, visitEffect: '3' }
  // A stored outcome gives way if the resident was missed (“2”), while “1” and “3” stay. In the
  // last case the heart rate arrives without an outcome, so the missed outcome and its reason are
  // emptied rather than replaced, and the method becomes “1”.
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
      // storedValues come last and override latestVisit. Emptying hyptensSymptoms beforehand shows
      // that the “1” expected in the first case is filled in by the merge.
      await addVisit(3, { ...latestVisit, ...NEW_VISIT_DATES, hyptensSymptoms: '', ...storedValues })
      const query = createSwitchQuery({ followupDate: '2024-03-05', ...convertedValues })
      // Marks the converted outcome as one from an earlier day. It must replace a missed outcome
      // all the same.
      const origins = { visitEffect: { text: '', day: '2024-01-05' } }
      // The comparison is by identity: ENDED_CARE_VALUES is an object of its own, so its case gets
      // no origins although it was spread from MISSED_VALUES.
      expect(
        (await openPage({ ...query, kind, origins: storedValues === MISSED_VALUES ? origins : {} })).record,
      ).toMatchObject(expectedValues)
    },
  )

  // 阿司匹林 is in the earlier visits for both diseases but not in the new diabetes visit, so it
  // counts as stopped and is left out. What remains is the diabetes drug, followed by 氨氯地平, which
  // the diabetes visits don't mention. The order matters, because toMatchObject compares arrays
  // item by item.
  it('merges the drugs for both diseases into a converted visit, except for a drug that was stopped', async () => {
    useAppStore().toSetOptions({ syncDrugstat: true })
    const createDrugs = (list: string, ...names: string[]) => ({
      [list]: names.map((drugName) => ({ drugName })),
    })
    const [hypertensionDrugsKey, diabetesDrugsKey] = [
      'hyptensFollowUpCurdrugstatList',
      'diabatesFollowUpCurdrugstatList',
    ] as const
    const earlierVisit = { ...LI, followupDate: '2024-02-03' }
    // Type 2 stores this row as the earlier diabetes visit, which shows what the new diabetes
    // visit no longer lists.
    await addVisit(
      3,
      { ...earlierVisit, ...createDrugs(diabetesDrugsKey, '甘精胰岛素', '阿司匹林') },
      { type: 2 },
    )
    await addVisit(4, { ...earlierVisit, ...createDrugs(hypertensionDrugsKey, '氨氯地平', '阿司匹林') })
    const diabetesVisit = {
      ...LI,
      followupDate: '2024-03-05',
      ...createDrugs(diabetesDrugsKey, '甘精胰岛素'),
    }
    const { record } = await openPage({ type: 'switch', data: diabetesVisit, kind: 'diabetes' })
    expect(record).toMatchObject(createDrugs(hypertensionDrugsKey, '甘精胰岛素', '氨氯地平'))
  })

  // Nothing is filled in before the save. The conversion itself has changed the weight of the
  // stored visit to 66, and that has to count as a change.
  it('saves a converted visit even if the doctor changed nothing', async () => {
    const visit = await openPage(createSwitchQuery({ followupDate: '2024-02-01' }))
    await visit.save()
    expect((await readRows())[1]!.form.weight).toBe('66')
  })

  // The two days are the examination dates expected in the next visit and in the one a month
  // later. A real finding keeps its date both times, while “无” takes the date of the visit it is
  // copied into. A null date or a hidden field leads to an empty one.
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
      await addVisit(3, { ...latestVisit, followupDate: '2024-02-03', otherSigns, checkDate })
      const { record, form, save } = await openPage({ type: 'create', ...LI })
      expect(record).toMatchObject({ otherSigns, checkDate: expectedDates[0] })
      form.fill({ visitEffect: '2' })
      await save()
      // A missed visit keeps only findings that have a date of their own.
      const hasOwnDate = expectedDates[0] === checkDate
      // With a null checkDate, hasOwnDate compares '' with null and is false, so an undated
      // finding has to be dropped as well.
      expect((await readRows()).at(-1)!.form.otherSigns).toBe(hasOwnDate ? otherSigns : '')
      // Months count from 0, so this is 5 April 2024, one month after the missed visit. In three
      // of the four cases that visit was saved without the finding, yet the next one must still
      // get it.
      vi.setSystemTime(new Date(2024, 3, 5, 7))
      const nextVisit = await openPage({ type: 'create', ...LI })
      expect(nextVisit.record).toMatchObject({ otherSigns, checkDate: expectedDates[1] })
    },
  )

  // A date counts as copied if both the finding and the date equal those of the earlier visit. 胸片
  // with 2024-01-05 does, so a new finding moves the date to the day of the visit. A different
  // date or a different finding means that the doctor entered the date, and it stays.
  it.each([
    ['updates a copied examination date', '胸片', '2024-01-05', NEW_VISIT_DATES.followupDate],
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
    await addVisit(4, { ...latestVisit, ...NEW_VISIT_DATES, otherSigns, checkDate })
    // Row 4 is reached in three ways: by its ID, by creating a visit for the same day, which the
    // save merges into it, and by converting a visit of that day.
    const queries = [{ type: 'edit', id: 4 }, { type: 'create', ...LI }, createSwitchQuery(NEW_VISIT_DATES)]
    for (const query of queries) {
      const { form, save } = await openPage(query)
      form.fill({ systolicPress: '142', diastolicPress: '88' })
      await save()
      // The finding changes after the save and isn't saved again, so the next query starts from
      // the stored finding.
      form.set(findField(form.definition, 'otherSigns')!.field, 'otherSigns', '心电图：房颤', 'input')
      expect(form.record).toMatchObject({
        followupDate: NEW_VISIT_DATES.followupDate,
        checkDate: expectedDate,
      })
    }
  })
})
