/** Saves a visit for a day on which the resident already has one, or had one that was deleted. */
import { describe, expect, it } from 'vitest'
import { sqlModel } from '@/database/connection'
import { type FormRecord, findField } from '@/forms/types'
import { useAppStore } from '@/store/app'
import { saveUploadAttempts } from '@/sync/upload-attempts'
import {
  addVisit,
  completeVisit,
  LI,
  latestVisit,
  NEW_VISIT_DATES,
  openPage,
  readRows,
  serverValues,
  TIME_ZONES,
  useEarlierVisits,
  WANG,
} from './testing'

describe.each(TIME_ZONES)('in %s', (zone) => {
  const testPlatform = useEarlierVisits(zone)

  it('merges a second visit of the same day into the first one, without losing values', async () => {
    const drugs = [
      { medicineId: '88', drugName: '氨氯地平', drugFreq: '1' },
      { medicineId: '89', drugName: '缬沙坦' },
    ]
    const firstVisit = {
      ...latestVisit,
      ...WANG,
      ...NEW_VISIT_DATES,
      waistline: '80',
      hyptensFollowUpCurdrugstatList: drugs,
    }
    await addVisit(3, firstVisit)
    const visit = await openPage({})
    const enteredDrugs = [{ drugName: '氨氯地平', drugFreq: '2' }, { drugName: '阿司匹林' }]
    // The ID number is entered in lower case, and the save has to find the stored visit all the
    // same.
    visit.form.fill({
      ...completeVisit,
      ...WANG,
      certNumId: WANG.certNumId.toLowerCase(),
      systolicPress: '142',
    })
    visit.form.fill({ ...NEW_VISIT_DATES, hyptensFollowUpCurdrugstatList: enteredDrugs })
    await visit.save()

    const mergedRow = (await readRows()).at(-1)!
    expect(mergedRow).toMatchObject({ id: 3, uploadStatus: '未上传' })
    expect(mergedRow.form).toMatchObject({
      ...serverValues,
      systolicPress: '142',
      waistline: '80',
      photo: 'data:old',
    })
    // Drugs are matched by name: 氨氯地平 keeps its medicineId 88 and takes the new frequency “2”,
    // 阿司匹林 is added, and 缬沙坦, which wasn't entered again, stays at the end. No drug was removed,
    // so there are no IDs to remove.
    expect(mergedRow.form).toMatchObject({
      hyptensFollowUpCurdrugstatList: [{ ...drugs[0], drugFreq: '2' }, { drugName: '阿司匹林' }, drugs[1]],
      removeMedicineRecordIds: '',
    })
    expect(testPlatform.feedback.toasts).toEqual(['当日已有随访记录，已更新'])

    // The form now shows the merged visit, so that values which the doctor clears are deleted.
    expect(visit.record).toEqual(mergedRow.form)
    visit.form.fill({ hyptensFollowUpCurdrugstatList: [], waistline: '' })
    await visit.save()
    // Both drugs with a medicineId are listed for removal, each ID followed by a comma. 阿司匹林 has
    // no ID and therefore doesn't appear.
    expect((await readRows()).at(-1)!.form).toMatchObject({
      ...{ waistline: '', hyptensFollowUpCurdrugstatList: [], removeMedicineRecordIds: '88,89,' },
    })
  })

  it('doesn’t overwrite the day’s first visit with values copied from an earlier day', async () => {
    const storedValues = { weight: '72', nextFlupDate: '2024-03-18', flupDocId: 'D9', visitEffect: '' }
    await addVisit(3, {
      ...{
        ...latestVisit,
        ...NEW_VISIT_DATES,
        ...storedValues,
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    })
    const visit = await openPage({ type: 'create', id: 2 })
    // Origins tell copied values from entered ones. The weight names the day it comes from; the
    // doctor has an origin too, though with an empty text.
    expect(visit.form.origins).toMatchObject({ weight: { text: '2月1日' }, flupDocId: { text: '' } })
    visit.form.fill({ systolicPress: '142', diastolicPress: '88', rate: '1' })
    await visit.save()
    // The stored weight 72, next date, doctor and drug win over the copied ones. The stored
    // visitEffect was empty, so there the new visit fills the gap with “1”.
    expect((await readRows()).at(-1)).toMatchObject({
      id: 3,
      form: {
        ...{ ...storedValues, visitEffect: '1', systolicPress: '142' },
        hyptensFollowUpCurdrugstatList: [{ drugName: '缬沙坦' }],
      },
    })
  })

  // Entered values win, and what depends on them follows. A blood pressure that moves the class
  // from “1” to “2” also moves the next date from 2024-06-05 to 2024-03-18, whereas an unchanged
  // class leaves the agreed 2024-03-12 alone. Medication answers stay consistent in both
  // directions: “1” empties the reason, and an entered reason turns “1” into “2”.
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
      // The weight 84 is in none of the day's stored visits, so it would reveal a copied value
      // that had overwritten the stored 70 or 99.
      const copiedValues = { followupClass: '2', weight: '84', medicCompli: '2', medicineNot: '1' }
      await addVisit(3, { ...latestVisit, ...copiedValues })
      await addVisit(4, { ...latestVisit, ...NEW_VISIT_DATES, ...firstVisitValues })
      const { form, save } = await openPage({ type: 'create', id: 3 })
      expect(form.record).toMatchObject({ followupClass: '2', nextFlupDate: '2024-03-18' })
      // Gives each case a blood pressure. The next call replaces it where a case has its own, such
      // as 168/101, so the order of the two calls matters.
      form.fill({ systolicPress: '130', diastolicPress: '80' })
      form.fill(enteredValues)
      await save()
      expect((await readRows()).at(-1)).toMatchObject({ id: 4, form: expectedValues })
    },
  )

  it('doesn’t overwrite the blood pressure and class of the day’s first visit with values imported from an earlier day', async () => {
    const storedValues = { systolicPress: '168', diastolicPress: '101', followupClass: '2' }
    await addVisit(3, { ...latestVisit, ...NEW_VISIT_DATES, ...storedValues })
    const { form, save } = await openPage({ type: 'create', id: 2 })
    const importedValues = { systolicPress: '130', diastolicPress: '80', followupClass: '3' }
    const origin = { text: '1月5日', day: '2024-01-05' }
    // Gives each imported value the same origin on an earlier day. Without origins, 130/80 and
    // class “3” would count as entered and replace the stored values.
    form.fill(importedValues, Object.fromEntries(Object.keys(importedValues).map((key) => [key, origin])))
    await save()
    expect((await readRows()).at(-1)).toMatchObject({ id: 3, form: storedValues })
  })

  it('keeps the dates of a stored visit when a second visit is entered for the same day', async () => {
    const dates = { followupDate: '2024-03-01', nextFlupDate: '2024-03-14', checkDate: '2024-02-27' }
    await addVisit(3, { ...latestVisit, ...dates })
    const { form, save } = await openPage({ type: 'create', id: 2 })
    // form.set with “change” acts like an entry in the field and derives the other dates: the next
    // visit three months later, and the examination on the same day.
    form.set(findField(form.definition, 'followupDate')!.field, 'followupDate', '2024-03-01', 'change')
    expect(form.record).toMatchObject({ nextFlupDate: '2024-06-01', checkDate: '2024-03-01' })
    form.fill({ systolicPress: '142', diastolicPress: '88' })
    await save()
    // The derived dates weren't entered by the doctor, so the stored 2024-03-14 and 2024-02-27
    // outlast them, while the entered blood pressure is taken over.
    expect((await readRows()).at(-1)).toMatchObject({ id: 3, form: { ...dates, systolicPress: '142' } })
  })

  it('reuses the server identifiers of a deleted visit of the same day', async () => {
    // Downloaded dates include a time.
    const followupDate = '2024-03-05 00:00:00'
    await addVisit(7, { ...latestVisit, id: 'S7', followupDate }, { itemId: 'S7', is_deleted: 1 })
    const visit = await openPage({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '130', diastolicPress: '80', hyptensFollowUpCurdrugstatList: [] })
    await visit.save()
    // IS NOT 1 also finds rows in which is_deleted is NULL, which <> 1 would miss. Date.parse
    // reads a date without a time as midnight UTC, so the number compared with followupDate is the
    // same in each zone.
    const savedRows = await sqlModel<{ itemId: string; data: string }>(
      'SELECT itemId, data FROM followUp WHERE followupDate = ? AND is_deleted IS NOT 1',
      [Date.parse('2024-03-05')],
    )
    expect(savedRows).toMatchObject([{ itemId: 'S7' }])
    // The new visit takes over the ID “S7” but has no drugs, so the drug with medicineId 88 has to
    // be listed for removal.
    expect(JSON.parse(savedRows[0]!.data)).toMatchObject({
      ...{ id: 'S7', visitId: 'V1', systolicPress: '130' },
      ...{ hyptensFollowUpCurdrugstatList: [], removeMedicineRecordIds: '88,' },
    })
  })

  it('reuses the row of a deleted visit if its upload is unanswered', async () => {
    const followupDate = '2024-03-05'
    // The weight 99 belongs to the deleted visit and must not come back: the new visit takes over
    // row ID 7, but keeps its copied weight 70.
    await addVisit(7, { ...LI, followupDate, weight: '99' }, { uploadStatus: '未上传', is_deleted: 1 })
    await saveUploadAttempts('followUp', [{ id: 7, sent: {}, fields: [] }])
    const visit = await openPage({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '130', diastolicPress: '80' })
    await visit.save()
    // The server may already know the visit by this row ID.
    expect((await readRows()).at(-1)).toMatchObject({ id: 7, form: { weight: '70', systolicPress: '130' } })
  })

  it('refuses to change a visit’s date to a day on which the resident has another visit', async () => {
    const visit = await openPage({ type: 'create', id: 2 })
    Object.assign(visit.record, { systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    visit.record.followupDate = '2024-02-01'
    await visit.save()
    expect(testPlatform.feedback.toasts.at(-1)).toBe('该日期已存在随访记录，请修改随访日期')
    // The visit saved first is still stored under 2024-03-05, so the refused date was not written.
    expect((await readRows()).map(({ form }) => form.followupDate)).toEqual([
      '2023-11-01',
      '2024-02-01',
      '2024-03-05',
    ])
    // A free day is accepted right afterwards, so a refusal must leave the open form able to save.
    visit.record.followupDate = '2024-02-02'
    await visit.save()
    expect(testPlatform.feedback.toasts.at(-1)).toBe('保存成功')
  })
})
