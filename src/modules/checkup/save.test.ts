/*
 * Runs check-ups through `saveCheckup` and compares the stored rows, the returned records or the
 * interrupted forms with what was entered. An edit consists of three versions of a record: `read`,
 * `shown` and `now`. Without an `id`, a save adds a row, and with one it updates that row. Some
 * tests change the row directly with `editRow` between two steps, as an upload, a deletion or
 * damaged data would.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { storedTimeToDay, today } from '@/common/dates'
import { editRow, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { readInterruptedForms } from '@/forms/interrupted-forms'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { checkupForm } from './form'
import { createBlankCheckup, openCheckup } from './open'
import { saveCheckup } from './save'
import { checkupUpload } from './upload'

// The new Pinia keeps store state from leaking into the next test. The database is awaited because
// the tests save at once.
beforeEach(async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await prepareDatabase()
})

it('updates the row of a stored check-up, but refuses to save one that was deleted meanwhile', async () => {
  const record = { ...createBlankCheckup(), residentName: '王秀英' }
  // Three equal versions mean that nothing was edited, yet without an `id` the save still adds a
  // row.
  const versions = { read: record, shown: record, now: record }
  const { id } = await saveCheckup(versions)
  await editRow('pushDatas', id, { statusName: '已上传' })
  // `read` and `shown` keep the former name, so the name is the only difference that this edit
  // makes.
  const renamingEdit = { ...versions, id, now: { ...record, residentName: '王秀兰' } }
  expect(await saveCheckup(renamingEdit)).toMatchObject({ id })
  // `toMatchObject` also compares the array's length, so this fails if the second save adds a row
  // instead of updating the first. The new content also sets the uploaded row back to "未上传".
  expect(await findModel('pushDatas')).toMatchObject([{ residentName: '王秀兰', statusName: '未上传' }])
  await editRow('pushDatas', id, { is_deleted: 1 })
  await expect(saveCheckup(renamingEdit)).rejects.toThrow('可能已被删除')
})

it('gives a hospital stay an identifier with its first save, and keeps it when the stay is cleared', async () => {
  const HOSPITAL_STAYS_KEY = 'treatmentData.treatmentHistorys'
  const blankRecord = createBlankCheckup()
  const [hospitalStay, homeCare] = blankRecord[HOSPITAL_STAYS_KEY] as FormRecord[]
  const edit = {
    read: blankRecord,
    shown: blankRecord,
    now: { ...blankRecord, [HOSPITAL_STAYS_KEY]: [{ ...hospitalStay, reason: '骨折' }, homeCare] },
  }
  const { id, record } = await saveCheckup(edit)
  const [filledStay, blankStay] = record[HOSPITAL_STAYS_KEY] as FormRecord[]
  // The stay at position 0 gets the save time in milliseconds as its `id`. The untouched row has
  // no content and keeps ''.
  expect([filledStay!.id, blankStay!.id]).toEqual([expect.stringMatching(/^\d+$/), ''])

  // Only the reason is emptied. The `id` stays in the row, so `withStayIds` returns it unchanged.
  const clearedRecord = { ...record, [HOSPITAL_STAYS_KEY]: [{ ...filledStay, reason: '' }, blankStay] }
  const secondSave = await saveCheckup({ id, read: record, shown: record, now: clearedRecord })
  expect(secondSave.record[HOSPITAL_STAYS_KEY]).toEqual(clearedRecord[HOSPITAL_STAYS_KEY])
})

it('stores a check-up under the day on which it was begun', async () => {
  const record = createBlankCheckup()
  // For a day other than today, the row gets noon of that day in local time instead of the current
  // time.
  await saveCheckup({ read: record, shown: record, now: record }, '2026-03-04')
  const [row] = await findModel<{ examDateTamp: number }>('pushDatas')
  expect(storedTimeToDay(row?.examDateTamp)).toBe('2026-03-04')
})

it('deletes an interrupted check-up when one for the same resident and day is saved, unless the interrupted one has another exam number', async () => {
  const resident = { certNumId: '439921200507274808' }
  // The exam number is put only into the changes, not into the opened record, so the comparison
  // has to take the changes into account.
  const storeInterruptedForm = (key: string, day: string, barcodeNum = '') => {
    const changes = { record: { barcodeNum } }
    const interruptedForm = {
      key,
      route: 'pages/demo/kvo/index',
      ...resident,
      opened: { record: resident, day },
      changes,
    }
    platform.storage.set(key, interruptedForm)
  }
  // The first form has today's date and no exam number, so it is deleted. The second has another
  // day, and the third has number 78 where the saved check-up has 77, so both stay.
  storeInterruptedForm('interrupted:1', today())
  storeInterruptedForm('interrupted:2', '2026-03-04')
  storeInterruptedForm('interrupted:3', today(), '78')
  const record = { ...createBlankCheckup(), ...resident, barcodeNum: '77' }
  await saveCheckup({ read: record, shown: record, now: record })
  expect(readInterruptedForms().map(({ key }) => key)).toEqual(['interrupted:3', 'interrupted:2'])
})

it('shows a damaged section as blank, and keeps its stored text until the doctor fills it in again', async () => {
  const skinKey = 'peData.peOrgan.skin'
  const blankRecord = createBlankCheckup()
  const { id } = await saveCheckup({
    read: blankRecord,
    shown: blankRecord,
    now: { ...blankRecord, [skinKey]: '2' },
  })
  const readRow = async () => (await findModel<{ id: number; peData: string }>('pushDatas'))[0]!
  // Without its last three characters, the JSON text lacks its closing braces and can't be parsed.
  const damagedText = (await readRow()).peData.slice(0, -3)
  await editRow('pushDatas', id, { peData: damagedText })

  const { record } = await openCheckup({ id: String(id) })
  const form = useForm({
    definition: checkupForm,
    record,
    settings: () => ({}),
    state: { '/physicalinformation': true, '/cortex': true },
  })
  // The state permits both the tab and the skin card, so only the damage can be the reason why the
  // field is missing.
  expect(form.shownKeys()).not.toContain(skinKey)
  const edit = { id, read: record, shown: record }
  await saveCheckup({ ...edit, now: { ...record, residentName: '王秀兰' } })
  // `toColumns` leaves a damaged section out of the update, so the new name is stored while the
  // damaged text stays exactly as it was.
  expect(await readRow()).toMatchObject({ residentName: '王秀兰', peData: damagedText })
  expect(checkupUpload.isDamaged?.(await readRow())).toBe(true)

  const damageNotice = form.definition.cards.find(
    (card) => card.title.includes('皮肤') && form.isCardShown(card),
  )
  // The optional calls do nothing if no notice was found. The next expectation then fails, as the
  // skin field is still missing.
  damageNotice?.fields[0]?.link?.run(form)
  expect(form.shownKeys()).toContain(skinKey)
  // `form.record` is used here because the link has changed the form's record, whereas `record`
  // still lists the section as damaged.
  await saveCheckup({ ...edit, now: { ...form.record, [skinKey]: '3' } })
  expect(JSON.parse((await readRow()).peData).peOrgan.skin).toBe('3')
  expect(checkupUpload.isDamaged?.(await readRow())).toBe(false)
})
