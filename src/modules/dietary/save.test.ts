/*
 * Tests how dietary follow-ups are opened, filled from an archive and saved, using rows in a test
 * database. Rows are inserted directly, opened through `openFollowUp`, and in the last test saved
 * and read again, so that stored formats are checked from end to end.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { addModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { getValuesFromArchive } from './form'
import { formatTcmData } from './list-rows'
import { openFollowUp } from './open'
import { getCartItems } from './orders/payload'
import { DIETARY_TABLE, type DietaryRow } from './record'
import { saveDietaryFollowUp } from './save'

beforeEach(async () => {
  setActivePinia(createPinia())
  installTestPlatform()
  await prepareDatabase()
})

// The year 2999 keeps the second case in the future whenever the test runs, while the first date
// has passed and must become empty.
it.each([
  ['2026-03-05', ''],
  ['2999-03-05', '2999-03-05'],
])(
  'copies the next visit’s date only if it is in the future: %s becomes "%s"',
  async (nextFlupDate, expectedDate) => {
    await addModel(DIETARY_TABLE, { id: 1, data: JSON.stringify({ nextFlupDate }) })
    expect(await openFollowUp({ type: 'copy', id: '1' })).toMatchObject({
      record: { nextFlupDate: expectedDate },
    })
  },
)

it('removes spaces and hyphens from the archive’s phone number', () =>
  expect(getValuesFromArchive({ archive: { phoneNum: '139 1111-2222' } })).toMatchObject({
    phone: '13911112222',
  }))

// The two foods have neither an ID nor a `name`, so they would be merged if opening the record
// didn't give them distinct names. The third item uses the old keys `store_name` and `unique`.
it('keeps foods in the format of earlier versions when another field is edited', async () => {
  const tcmData = JSON.stringify([
    { foodName: '山药', amount: 50, unit: '4', frequency: '每日2次' },
    { foodName: '薏米', dose: '一把' },
    { id: 501, store_name: '决明子茶', unique: 'u501', count: 2 },
  ])
  await addModel(DIETARY_TABLE, { id: 1, residentName: '李秀英', certNumId: '11010519491231002X', tcmData })
  const readRow = async () => (await findModel<DietaryRow>(DIETARY_TABLE, 'id = 1'))[0]!
  const rowBefore = await readRow()
  const { record } = await openFollowUp({ type: 'edit', id: '1' })
  // Only the remark differs from what was read, but a save rewrites the whole product column, so
  // the old items go through the conversion too.
  await saveDietaryFollowUp({ id: 1, read: record, shown: record, now: { ...record, remark: '少盐' } })
  const rowAfter = await readRow()
  expect(rowAfter.data).toContain('少盐')
  expect(formatTcmData(rowAfter.tcmData)).toBe('山药 50克(g) / 每日2次；薏米 一把；决明子茶')
  expect(getCartItems(rowAfter)).toEqual(getCartItems(rowBefore))
})
