import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { storedTimeToDay, today } from '@/common/dates'
import { editRow, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { readInterruptedForms } from '@/forms/interrupted'
import type { FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { checkupForm } from './form'
import { createBlankCheckup, openCheckup } from './open'
import { saveCheckup } from './save'
import { checkupUpload } from './upload'

beforeEach(async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await prepareDatabase()
})

it('saves a check-up again in its place, but not one that was deleted meanwhile', async () => {
  const record = { ...createBlankCheckup(), residentName: '王秀英' }
  const versions = { read: record, shown: record, now: record }
  const { id } = await saveCheckup(versions)
  await editRow('pushDatas', id, { statusName: '已上传' })
  const renamed = { ...versions, id, now: { ...record, residentName: '王秀兰' } }
  expect(await saveCheckup(renamed)).toMatchObject({ id })
  expect(await findModel('pushDatas')).toMatchObject([{ residentName: '王秀兰', statusName: '未上传' }])
  await editRow('pushDatas', id, { is_deleted: 1 })
  await expect(saveCheckup(renamed)).rejects.toThrow('可能已被删除')
})

it('gives a hospital stay the number by which the server knows it once it is saved', async () => {
  const STAYS = 'treatmentData.treatmentHistorys'
  const blank = createBlankCheckup()
  const [hospital, sickbed] = blank[STAYS] as FormRecord[]
  const edit = {
    read: blank,
    shown: blank,
    now: { ...blank, [STAYS]: [{ ...hospital, reason: '骨折' }, sickbed] },
  }
  const { id, record } = await saveCheckup(edit)
  const [written, unwritten] = record[STAYS] as FormRecord[]
  expect([written!.id, unwritten!.id]).toEqual([expect.stringMatching(/^\d+$/), ''])

  const emptied = { ...record, [STAYS]: [{ ...written, reason: '' }, unwritten] }
  const again = await saveCheckup({ id, read: record, shown: record, now: emptied })
  expect(again.record[STAYS]).toEqual(emptied[STAYS])
})

it('dates a check-up by the day on which it was begun', async () => {
  const record = createBlankCheckup()
  await saveCheckup({ read: record, shown: record, now: record }, '2026-03-04')
  const [row] = await findModel<{ examDateTamp: number }>('pushDatas')
  expect(storedTimeToDay(row?.examDateTamp)).toBe('2026-03-04')
})

it('settles a check-up that was begun before it on the same day, unless that has a number of its own', async () => {
  const person = { certNumId: '439921200507274808' }
  const begin = (key: string, day: string, barcodeNum = '') => {
    const changes = { record: { barcodeNum } }
    const begun = { key, route: 'pages/demo/kvo/index', ...person, opened: { record: person, day }, changes }
    platform.storage.set(key, begun)
  }
  begin('interrupted:1', today())
  begin('interrupted:2', '2026-03-04')
  begin('interrupted:3', today(), '78')
  const record = { ...createBlankCheckup(), ...person, barcodeNum: '77' }
  await saveCheckup({ read: record, shown: record, now: record })
  expect(readInterruptedForms().map(({ key }) => key)).toEqual(['interrupted:3', 'interrupted:2'])
})

it('takes no damaged section for one without findings, and leaves it until it is begun anew', async () => {
  const skin = 'peData.peOrgan.skin'
  const blank = createBlankCheckup()
  const { id } = await saveCheckup({ read: blank, shown: blank, now: { ...blank, [skin]: '2' } })
  const rowNow = async () => (await findModel<{ id: number; peData: string }>('pushDatas'))[0]!
  const damaged = (await rowNow()).peData.slice(0, -3)
  await editRow('pushDatas', id, { peData: damaged })

  const { record } = await openCheckup({ id: String(id) })
  const form = useForm({
    definition: checkupForm,
    record,
    settings: () => ({}),
    state: { '/physicalinformation': true, '/cortex': true },
  })
  expect(form.shownKeys()).not.toContain(skin)
  const edit = { id, read: record, shown: record }
  await saveCheckup({ ...edit, now: { ...record, residentName: '王秀兰' } })
  expect(await rowNow()).toMatchObject({ residentName: '王秀兰', peData: damaged })
  expect(checkupUpload.isDamaged?.(await rowNow())).toBe(true)

  const notice = form.definition.cards.find((card) => card.title.includes('皮肤') && form.isCardShown(card))
  notice?.fields[0]?.link?.run(form)
  expect(form.shownKeys()).toContain(skin)
  await saveCheckup({ ...edit, now: { ...form.record, [skin]: '3' } })
  expect(JSON.parse((await rowNow()).peData).peOrgan.skin).toBe('3')
  expect(checkupUpload.isDamaged?.(await rowNow())).toBe(false)
})
