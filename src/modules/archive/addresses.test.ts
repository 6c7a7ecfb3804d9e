import { expect, it } from 'vitest'
import { findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { ADDRESSES, type AddressName, chooseRegion, chooseVillage, getAddressRegions } from './addresses'
import { createArchiveForm } from './form'

const table = createArchiveForm([], { chosen() {}, leftIdNumber() {} })
const open = (record: object = {}) =>
  useForm({ definition: table, record: { ...record }, settings: () => ({}) })

/** In one of the two addresses: what is typed into its text or its number, or chosen from the regions. */
function enter(form: ReturnType<typeof open>, key: string, text: string): void {
  for (const [name, keys] of Object.entries(ADDRESSES) as [AddressName, (typeof ADDRESSES)[AddressName]][]) {
    if (key === keys.codes) chooseRegion(form, name, { codes: [], names: [], fullAddress: text, items: [] })
    if (key === keys.text || key === keys.door) {
      const { field } = findField(table, key)!
      form.set(field, key, text, 'input')
      form.blur(field, text)
    }
  }
}

it.each<[who: string, entered: Record<string, string>, currentAdd: string, addressNumber: string]>([
  ['at home', { permanentAdd: '东岭村', homePlaceNumber: '20号' }, '东岭村20号', '20号'],
  [
    'in the region of their home',
    { permanentRegionCodes: '东岭村', homePlaceNumber: '20号', currentRegionCodes: '东岭村' },
    '东岭村20号',
    '20号',
  ],
  [
    'in town',
    { permanentAdd: '东岭村', currentAdd: '幸福小区3栋201', homePlaceNumber: '20号' },
    '幸福小区3栋201',
    '',
  ],
  [
    'in town, said last',
    { permanentAdd: '东岭村', homePlaceNumber: '1', currentAdd: '幸福小区3栋201' },
    '幸福小区3栋201',
    '',
  ],
  [
    'in another region',
    { permanentAdd: '东岭村', homePlaceNumber: '20号', currentRegionCodes: '西河村' },
    '西河村',
    '',
  ],
  [
    'there, in a house that was named first',
    { homePlaceNumber: '20号', addressNumber: '20号', currentRegionCodes: '西河村' },
    '西河村20号',
    '20号',
  ],
])('has the resident live %s', (_, entered, currentAdd, addressNumber) => {
  const form = open()
  for (const [key, text] of Object.entries(entered)) enter(form, key, text)
  expect(form.record).toMatchObject({ currentAdd, addressNumber })
})

it.each<[what: string, key: string, slip: string[], changed: object]>([
  [
    'a corrected address that still ends with it',
    'currentAdd',
    ['东岭村三组20号'],
    { currentAdd: '东岭村三组20号' },
  ],
  ['an address that was mistyped', 'currentAdd', ['东', '东岭村20号'], {}],
  ['the number of an address that ends otherwise', 'homePlaceNumber', ['2', '20'], {}],
])('leaves its number to %s', (_, key, slip, changed) => {
  const record = {
    permanentAdd: '东岭村20号院',
    homePlaceNumber: '20',
    currentAdd: '东岭村20号',
    addressNumber: '20号',
  }
  const form = open({ ...record, ...getAddressRegions(record) })
  for (const text of slip) enter(form, key, text)
  expect(form.record).toMatchObject({ ...record, ...changed })
})

it.each<[what: string, entered: [key: string, text: string][]]>([
  [
    'an address',
    [
      ['permanentAdd', '东岭'],
      ['permanentAdd', '东岭村'],
    ],
  ],
  [
    'its number',
    [
      ['permanentAdd', '东岭村'],
      ['homePlaceNumber', '2'],
      ['homePlaceNumber', '20'],
    ],
  ],
  [
    'an address with a number',
    [
      ['permanentAdd', '西河村'],
      ['homePlaceNumber', '20号'],
      ['permanentAdd', '东岭村'],
    ],
  ],
])('has the resident live where they are registered once %s is corrected', (_, entered) => {
  const form = open({ currentAdd: '', addressNumber: '' })
  for (const [key, text] of entered) enter(form, key, text)
  const { permanentAdd, homePlaceNumber = '' } = form.record
  expect(form.record).toMatchObject({ currentAdd: permanentAdd, addressNumber: homePlaceNumber })
})

it('adds the number to an address that lacks it, also when it is typed again', () => {
  const form = open({ currentAdd: '南村3号', addressNumber: '3号', currentAddRegionText: '南村' })
  enter(form, 'currentAdd', '西村')
  for (const text of ['3', '', '3', '3号']) enter(form, 'addressNumber', text)
  expect(form.record.currentAdd).toBe('西村3号')
})

it('leaves the number of the former house behind, whatever is corrected after that', () => {
  const record = { permanentAdd: '东岭村20号', currentAdd: '东岭村20号' }
  const numbers = { homePlaceNumber: '20号', addressNumber: '20号' }
  const form = open({ ...record, ...numbers, ...getAddressRegions({ ...record, ...numbers }) })
  enter(form, 'currentAdd', '西河村')
  enter(form, 'homePlaceNumber', '21号')
  enter(form, 'currentAdd', '西河村三组')
  expect(form.record).toMatchObject({ currentAdd: '西河村三组', addressNumber: '' })

  const apart = open({ ...numbers, permanentAdd: '荷花村', currentAdd: '荷花村' })
  enter(apart, 'currentAdd', '阳光小区3栋')
  expect(apart.record.addressNumber).toBe('')
})

it('keeps the number also where both addresses have the same', () => {
  const same = {
    permanentAdd: '东岭村20号',
    homePlaceNumber: '20号',
    currentAdd: '东岭村20号',
    addressNumber: '20号',
  }
  const form = open({ ...same, ...getAddressRegions(same) })
  for (const text of ['东岭村20', '东岭村20号']) enter(form, 'currentAdd', text)
  expect(form.record).toMatchObject(same)
})

it('has the resident live in the village that is chosen after its first letter was typed', () => {
  const form = open({ currentAdd: '', addressNumber: '' })
  enter(form, 'permanentAdd', '柳')
  const choose = (villageName: string) => chooseVillage(form, 'permanent', { villageCode: '', villageName })
  for (const village of ['柳河村', '柳树村']) choose(village)
  expect(form.record).toMatchObject({ permanentAdd: '柳树村', currentAdd: '柳树村' })
  enter(form, 'currentAdd', '阳光小区')
  choose('柳河村')
  expect(form.record).toMatchObject({ permanentAdd: '柳河村', currentAdd: '阳光小区' })
})

it('leaves no code of the former village beside another one', () => {
  const former = { permanentRegionCodes: ['A', 'A1'], permanentVillageCode: 'A1' }
  const form = open({
    ...former,
    townCode: 'A',
    townName: '柳溪镇',
    villageCode: 'A1',
    villageName: '柳溪村',
  })
  chooseVillage(form, 'permanent', { villageCode: 'B1', townName: '双塘镇', villageName: '荷花村' })
  expect(form.record).toMatchObject({
    ...{ permanentRegionCodes: [], permanentVillageCode: 'B1' },
    ...{ townCode: '', townName: '双塘镇', villageCode: 'B1', villageName: '荷花村' },
  })
})

it.each([
  ['the former one above both villages', { townName: '柳溪镇', villageName: '柳河村' }, 'A'],
  ['that of the new village', { townName: '双塘镇', townCode: 'B', villageName: '荷花村' }, 'B'],
])('sends as the code of the town %s', (_, village, townCode) => {
  const above = { provinceName: '云岭省', cityName: '清河市', districtName: '东川县' }
  const form = open({ ...above, townCode: 'A', townName: '柳溪镇', villageCode: 'A1', villageName: '柳溪村' })
  chooseVillage(form, 'permanent', { ...above, ...village, villageCode: 'N1' })
  expect(form.record).toMatchObject({ townCode, villageCode: 'N1' })
})

it('leaves nothing of an address that was typed into the wrong box', () => {
  const form = open({ permanentAdd: '', currentAdd: '' })
  for (const text of ['东岭村', '']) enter(form, 'permanentAdd', text)
  expect(form.record).toMatchObject({ permanentAdd: '', currentAdd: '' })
})

it('changes no address at which the doctor only looks', () => {
  const record = {
    permanentAdd: '东岭村20号院',
    homePlaceNumber: '20',
    currentAdd: '西河村20号院',
    addressNumber: '20',
  }
  const form = open({ ...record, ...getAddressRegions(record) })
  for (const [key, value] of Object.entries(record)) form.blur(findField(table, key)!.field, value)
  expect(form.record).toMatchObject(record)
})
