/** Saves new and edited visits. */
import { describe, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { addModel, editModel, sqlModel } from '@/database/connection'
import { readInterruptedForms } from '@/forms/interrupted-forms'
import type { FormRecord } from '@/forms/types'
import { findPageGuard } from '@/navigation/unsaved-changes'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import {
  addVisit,
  LI,
  latestVisit,
  NEW_VISIT_DATES,
  openPage,
  readRows,
  serverValues,
  TIME_ZONES,
  useEarlierVisits,
  useStoredVisit,
  ZHANG,
} from './testing'

/** Values in the archive after the resident moved and got a second disease. */
const ARCHIVE_AFTER_MOVE = { currentAdd: '西岭村3组', divisionId: 'g2', specPopClass: '05,06' }

describe.each(TIME_ZONES)('in %s', (zone) => {
  // Hooks run before each test below: they set the clock to 7:00 on 5 March 2024 in this zone and
  // store LI’s visits as rows 1 (2023-11-01) and 2 (2024-02-01). The visit that a test saves for 5
  // March is therefore a third row.
  useEarlierVisits(zone)

  it('saves a copied visit as a new row, and updates this row with the next save', async () => {
    const visit = await openPage({ type: 'create', id: 2 })
    // The blood pressure has to be entered, because the copy of visit 2 leaves it empty instead of
    // taking over 130/80.
    Object.assign(visit.record, { systolicPress: '142', diastolicPress: '88' })
    await visit.save()
    visit.record.systolicPress = '138'
    await visit.save()

    // `readRows` sorts by `lastTime` and then by `id`, which puts the new visit third. An empty
    // `others` proves that the second save updated that row and added no fourth one.
    const [first, second, copiedVisit, ...others] = await readRows()
    expect(others).toEqual([])
    expect([first!.id, second!.form]).toEqual([1, latestVisit])
    // `Date.parse` reads a date without a time as midnight UTC, so the expected column value is
    // the same number in both zones.
    const nextFlupDate = Date.parse(NEW_VISIT_DATES.nextFlupDate)
    expect(copiedVisit).toMatchObject({ certNumId: LI.certNumId, nextFlupDate, uploadStatus: '未上传' })
    expect(copiedVisit!.form).toMatchObject({
      ...NEW_VISIT_DATES,
      systolicPress: '138',
      id: '',
      visitId: '',
      examNum: '',
    })
  })

  it('omits copied measurements and answers from a missed visit, but copies them into the next one', async () => {
    const { form, save } = await openPage({ type: 'create', id: 2 })
    expect(form.record).toMatchObject({ weight: '70', height: '1' })
    // The value '2' marks the resident as missed. The rate is entered here, so it survives the
    // save, while the weight '70' was merely copied from 1 February and is dropped.
    form.fill({ visitEffect: '2', followupMeth: '3', rate: '70' })
    await save()
    expect((await readRows()).at(-1)!.form).toMatchObject({
      weight: '',
      followupClass: '',
      hyptensSymptoms: '',
      followupMeth: '3',
      height: '1',
      rate: '70',
    })
    expect(form.record.weight).toBe('')

    // Months count from 0, so this moves the clock to 5 April, one month after the missed visit.
    vi.setSystemTime(new Date(2024, 3, 5, 7))
    const nextVisit = await openPage({ type: 'create', ...LI })
    // Every field falls back to the last visit that has a usable value: the weight skips the empty
    // one of 5 March and comes from 1 February, while the rate comes from 5 March. The method is
    // '1' again, not the '3' of the missed visit.
    expect(nextVisit.record).toMatchObject({
      weight: '70',
      hyptensSymptoms: '1',
      followupMeth: '1',
      rate: '70',
    })
    expect(nextVisit.form.origins).toMatchObject({
      ...{ weight: { text: '2月1日' }, hyptensSymptoms: { text: '2月1日' }, rate: { text: '3月5日' } },
    })
  })

  it('deletes interrupted forms for the same resident and day when a visit is first saved, but not when it is saved again', async () => {
    const route = 'pages/demo/fang/heightVisit'
    const storeInterruptedForm = (key: string, { certNumId }: FormRecord, followupDate: string) => {
      const opened = { record: { followupDate } }
      const interruptedForm = { key, route, certNumId, opened, changes: { record: { systolicPress: '141' } } }
      platform.storage.set(key, interruptedForm)
    }
    // The three forms differ in one respect each: the first matches resident and day of the saved
    // visit, the second has another day and the third another resident. Only the first may
    // disappear.
    storeInterruptedForm('interrupted:1', LI, '2024-03-05')
    storeInterruptedForm('interrupted:2', LI, '2024-03-04')
    storeInterruptedForm('interrupted:3', ZHANG, '2024-03-05')
    const visit = await openPage({ type: 'create', id: 2 })
    visit.form.fill({ systolicPress: '139', diastolicPress: '75' })
    await visit.save()
    const readInterruptedKeys = () => readInterruptedForms().map(({ key }) => key)
    expect(readInterruptedKeys()).toEqual(['interrupted:3', 'interrupted:2'])
    // This form appears after the row exists. The next save is an update and must leave it alone,
    // although resident and day match.
    storeInterruptedForm('interrupted:4', LI, '2024-03-05')
    visit.record.systolicPress = '138'
    await visit.save()
    expect(readInterruptedKeys()).toContain('interrupted:4')
  })
})

describe('with a stored visit', () => {
  const testPlatform = useStoredVisit()

  it('keeps server identifiers that arrive while the visit is edited', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    // The row changes after the page has read it, so the form still holds an empty `id` and
    // `visitId`. The save has to take the identifiers from the row and the weight from the form.
    await editModel('followUp', 'id = ?', { data: JSON.stringify(latestVisit) }, [1])
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form).toMatchObject({ ...serverValues, weight: '71' })
  })

  it('keeps all digits of identifiers that are stored as numbers', async () => {
    // The number exceeds 2^53, so a JavaScript number would lose its last digits. It is therefore
    // spliced into the JSON text in place of the quoted marker instead of passing through
    // `JSON.stringify`.
    const data = JSON.stringify({ ...latestVisit, id: 'ID' }).replace('"ID"', '1305008430055772160')
    await editModel('followUp', 'id = ?', { data }, [1])
    const visit = await openPage({ type: 'edit', id: 1 })
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form.id).toBe('1305008430055772160')
  })

  it('refuses to save into a row that was deleted meanwhile', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    await editModel('followUp', 'id = ?', { is_deleted: 1 }, [1])
    visit.record.weight = '71'
    await visit.save()
    // The deletion merely sets a flag and `readRows` doesn’t filter by it, so the row can still be
    // read and must hold the old weight.
    expect((await readRows())[0]!.form.weight).toBe('70')
    expect(testPlatform.feedback.toasts).toEqual(['保存失败:这条随访已不存在，可能已被删除'])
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
      await editModel('followUp', 'id = ?', { data: JSON.stringify(storedVisit) }, [1])
      // The address belongs into the JSON of the profile, whereas the division and the disease
      // classes are columns of their own.
      const { currentAdd, ...columns } = ARCHIVE_AFTER_MOVE
      await addModel('profile', { ...LI, ...columns, data: JSON.stringify({ currentAdd }) })
      const visit = await openPage({ type, id: 1 })
      visit.form.fill({ systolicPress: '142', diastolicPress: '88' })
      await visit.save()
      expect((await readRows()).at(-1)!.form).toMatchObject({ systolicPress: '142', ...expectedDetails })
    },
  )

  it('saves the resident’s current name from the archive', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    // The profile is added after the page was opened, so the new name can only reach the visit
    // during the save.
    await addModel('profile', { ...LI, residentName: '李秀兰', data: '{}' })
    visit.record.weight = '71'
    await visit.save()
    expect((await readRows())[0]!.form).toMatchObject({ residentName: '李秀兰', weight: '71' })
  })

  it('keeps the next date empty after care has ended', async () => {
    useAppStore().setOptions = { isAutoAddVisit: true }
    const visit = await openPage({ type: 'edit', id: 1 })
    const endedCare = { visitEffect: '3', nextFlupDate: '' }
    for (const changedValues of [{ followupClass: '2' }, endedCare, { followupClass: '1' }]) {
      visit.form.fill(changedValues)
      // Vue runs watchers in batches. Waiting after each change lets them react to every step,
      // including the last class change, which must not bring the next date back.
      await nextTick()
    }
    await visit.save()
    const [row] = await sqlModel<object>('SELECT nextFlupDate FROM followUp')
    expect(row).toEqual({ nextFlupDate: '' })
    expect((await openPage({ type: 'edit', id: 1 })).record.nextFlupDate).toBe('')
  })

  it('has no unsaved changes after the doctor looked at an earlier visit', async () => {
    await addVisit(2, { ...LI, weight: '75' })
    const { record, history } = await openPage({ type: 'edit', id: 1 })
    await history.view(2)
    // The shown record equals the earlier visit completely, so no value of the edited visit
    // remains visible in it.
    expect(record).toEqual({ ...LI, weight: '75' })
    await history.view()
    expect(record.weight).toBe('70')
    expect(findPageGuard({ key: 1 })?.hasUnsavedChanges()).toBe(false)
  })

  it('saves the edited visit, not the earlier one that is shown', async () => {
    const earlierVisit = { ...latestVisit, followupDate: '2023-11-01' }
    await addVisit(2, earlierVisit)
    const { record, history } = await openPage({ type: 'edit', id: 1 })
    // The first pass fails validation and leaves 130 stored, the second one succeeds. In both,
    // visit 2 is on display when the save begins, and its row must stay as it was.
    for (const [systolicPress, message, storedPressure] of [
      ['', '收缩压不能为空', '130'],
      ['142', '保存成功', '142'],
    ] as const) {
      record.systolicPress = systolicPress
      await history.view(2)
      // Saves the visit like the button “保存后退出”.
      await findPageGuard({ key: 1 })?.save()
      expect(testPlatform.feedback.toasts.at(-1)).toBe(message)
      const recordsById = Object.fromEntries((await readRows()).map(({ id, form }) => [id, form]))
      expect(recordsById).toMatchObject({
        1: { followupDate: '2024-02-01', systolicPress: storedPressure },
        2: earlierVisit,
      })
    }
  })
})
