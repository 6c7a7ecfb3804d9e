/** Enters another resident in a new or stored visit. */
import { describe, expect, it, vi } from 'vitest'
import type { FormRecord } from '@/forms/types'
import { useAppStore } from '@/store/app'
import { residentFields } from '@/visits/form/resident-fields'
import {
  addVisit,
  completeVisit,
  LI,
  latestVisit,
  openPage,
  readRows,
  useStoredVisit,
  WANG,
  ZHANG,
} from './testing'

describe('with a stored visit', () => {
  const testPlatform = useStoredVisit()

  // “new” leaves the stored visit with LI and starts another one for ZHANG, with the weight 55 of
  // ZHANG's latest visit. “same” moves the stored visit itself, which keeps its 70, since LI has
  // no earlier visit from which that weight could have been carried over. “cancel” puts LI back,
  // including the infoNum that the form had cleared.
  it.each([
    ['new', [LI.certNumId], { ...ZHANG, weight: '55', hyptensFollowUpCurdrugstatList: [] }],
    ['same', [ZHANG.certNumId], { ...ZHANG, weight: '70' }],
    ['cancel', [LI.certNumId], { ...LI, infoNum: 'L1', weight: '70' }],
  ])(
    'asks before reassigning a visit to another resident, and follows the answer “%s”',
    async (answer, residents, record) => {
      await addVisit(2, { ...ZHANG, weight: '55', followupDate: '2024-01-05' })
      const visit = await openPage({ type: 'edit', id: 1 })
      visit.form.fill({ ...ZHANG, infoNum: '' })
      testPlatform.feedback.answers = [answer]
      await visit.save()
      // Row 2 is ZHANG's own earlier visit; without it, the rows show to whom the edited visit
      // belongs.
      const savedRows = (await readRows()).filter(({ id }) => id !== 2)
      expect(savedRows.map(({ certNumId }) => certNumId)).toEqual(residents)
      expect(visit.record).toMatchObject(record)
    },
  )

  // For ZHANG, weight and height come from ZHANG's latest visit, which gives 55 / 1.6² = 21.48.
  // The entered frequency “5” stays, and with it the duration “1”, although ZHANG's visit has
  // “40”. A corrected ID number still means the same person, so even the imported auxiExam stays.
  // WANG has no visit to take values from, so the carried-over ones become empty.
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
    // The visit to be reassigned. Values that it shares with LI's earlier visit count as carried
    // over; the spreads after latestVisit make the blood pressure, frequency and finding count as
    // entered.
    await addVisit(3, {
      ...latestVisit,
      reasonRef: '',
      refHosp: '',
      isRef: '',
      ...enteredValues,
      ...finding,
      ...dates,
    })
    // Despite its higher row ID, this visit is older than row 3. It has the same finding with
    // another examination date, so the 2024-01-20 in row 3 marks that finding as entered.
    await addVisit(4, { ...latestVisit, ...finding, checkDate: '2024-01-05', followupDate: '2024-02-03' })
    useAppStore().signBookData = { hosNameCode: 'U1' }
    const { form, save } = await openPage({ type: 'edit', id: 3 })
    const importedValues = {
      auxiExam: '眼底出血',
      hyptensFollowUpCurdrugstatList: [{ drugName: '阿司匹林' }],
    }
    const origin = { text: '', day: '2024-01-05' }
    // The origins date these values to an earlier day, so they count as imported: for ZHANG,
    // auxiExam is cleared and 阿司匹林 gives way to 缬沙坦.
    form.fill(importedValues, { auxiExam: origin, hyptensFollowUpCurdrugstatList: origin })
    form.fill(newResident)
    testPlatform.feedback.answers = ['same']
    await save()
    // The reassignment has cleared required values, so the save asks for them.
    if (newResident === ZHANG) expect(testPlatform.feedback.toasts.at(-1)).toContain('摄盐')
    // The dates and the ID “S1” stay in all three cases, because the visit changes its resident
    // but remains the same visit.
    expect(form.record).toMatchObject({ ...newResident, ...dates, id: 'S1', ...expectedValues })
  })

  it('replaces the finding “无” by the new resident’s finding when a visit is reassigned, even if the examination date was changed', async () => {
    const zhangsFinding = { otherSigns: '心电图异常', checkDate: '2024-01-04' }
    const visitWithoutFinding = { ...latestVisit, otherSigns: '无' }
    await addVisit(2, { ...visitWithoutFinding, ...ZHANG, ...zhangsFinding })
    await addVisit(3, { ...visitWithoutFinding, followupDate: '2024-02-03', checkDate: '2024-02-03' })
    // The examination date differs from the day of the visit, as if the doctor had changed it. “无”
    // has to count as carried over even so, and gives way to ZHANG's finding.
    await addVisit(4, { ...visitWithoutFinding, followupDate: '2024-03-04', checkDate: '2024-03-05' })
    const { form, save } = await openPage({ type: 'edit', id: 4 })
    testPlatform.feedback.answers = ['same']
    form.fill(ZHANG)
    await save()
    expect(form.record).toMatchObject({ ...ZHANG, ...zhangsFinding })
  })

  // LI's earlier visit has 氨氯地平 too, so that drug counts as carried over and goes at the first
  // change, while 硝苯地平 stays. 缬沙坦 arrives with ZHANG and must go again when WANG's 螺内酯 replaces
  // it.
  it('keeps the drugs entered today when a visit is reassigned twice', async () => {
    const createDrugs = (...names: string[]) => ({
      hyptensFollowUpCurdrugstatList: names.map((drugName) => ({ drugName })),
    })
    const earlierVisit = { ...latestVisit, followupDate: '2024-01-05' }
    await addVisit(2, earlierVisit)
    await addVisit(3, { ...earlierVisit, ...ZHANG, ...createDrugs('缬沙坦') })
    await addVisit(4, { ...earlierVisit, ...WANG, ...createDrugs('螺内酯') })
    const { form, save } = await openPage({ type: 'edit', id: 1 })
    form.fill(createDrugs('氨氯地平', '硝苯地平'))
    for (const resident of [ZHANG, WANG]) {
      testPlatform.feedback.answers = ['same']
      form.fill(resident)
      await save()
    }
    expect(form.record).toMatchObject({ ...WANG, ...createDrugs('硝苯地平', '螺内酯') })
  })

  it('refuses to reassign a visit to a resident who already has one on that day', async () => {
    await addVisit(2, { ...ZHANG, followupDate: latestVisit.followupDate })
    const visit = await openPage({ type: 'edit', id: 1 })
    visit.form.fill(ZHANG)
    testPlatform.feedback.answers = ['same']
    await visit.save()
    // toEqual allows no further toast, so a success message after the refusal would fail as well.
    expect(testPlatform.feedback.toasts).toEqual(['该日期已存在随访记录，请修改随访日期'])
    expect(await readRows()).toMatchObject([LI, ZHANG].map(({ certNumId }) => ({ certNumId })))
  })

  it('keeps entered values and clears imported ones when the resident of a new visit changes', async () => {
    const { form, record } = await openPage({})
    // Setting undecided leaves it to the page to settle the resident, which happens
    // asynchronously. The wait ends once the flag is false again, so that later steps don't run
    // into an unfinished change.
    const enterResident = async (resident: FormRecord) => {
      form.fill(resident)
      form.state.undecided = true
      form.state.named = {}
      await vi.waitFor(() => expect(form.state.undecided).toBe(false))
    }
    await enterResident(LI)
    // The weight has an origin and the blood pressure has none, so the latter counts as entered
    // and survives the change of resident.
    form.fill({ systolicPress: '151', weight: '70' }, { weight: { text: '2月1日', day: '2024-02-01' } })
    testPlatform.feedback.answers = ['same']
    await enterResident(ZHANG)
    expect(record).toMatchObject({ ...ZHANG, systolicPress: '151', weight: '' })
  })

  // A copy has nothing of the doctor's own until something is typed, so it restarts with ZHANG's
  // weight 55 without a question. A typed rate makes the page ask first, and “cancel” leaves LI
  // with 70.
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
      const [, idNumberField] = residentFields
      // This relies on the ID number being the second of residentFields. The result of settle
      // isn't awaited, hence the wait for the question and the record.
      idNumberField!.settle?.(visit.form, ZHANG.certNumId)
      await vi.waitFor(() => {
        expect(testPlatform.feedback.questions).toHaveLength(questionCount)
        expect(visit.record.certNumId).toBe(answer === 'new' ? ZHANG.certNumId : LI.certNumId)
        expect(visit.record.weight).toBe(expectedWeight)
      })
    },
  )
})
