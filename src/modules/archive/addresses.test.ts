/*
 * Replays a doctor's entries on a form and checks how the text, region and door number of the
 * permanent and the current address affect each other. Tests start from a stored or empty record,
 * send entries through `enter` or `onVillageSelected`, and compare the resulting record. The
 * handlers under test are attached to the fields of the shared `definition`, so typed values reach
 * them through `form.set` and `form.blur`. The order of entries matters, because each one works on
 * the values and the undo entries that the earlier ones left.
 */
import { expect, it } from 'vitest'
import { findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import {
  ADDRESS_KEYS,
  type AddressType,
  getAddressRegions,
  onRegionSelected,
  onVillageSelected,
} from './addresses'
import { createArchiveForm } from './form'

/**
 * The disease list is empty and the callbacks do nothing, because the address fields depend on
 * neither.
 */
const definition = createArchiveForm([], { onResidentSelected() {}, onIdNumberEntered() {} })
/**
 * The record is spread into a new object, so whatever the form writes can't change the object that
 * a test compares with afterwards.
 */
const createForm = (record: object = {}) =>
  useForm({ definition, record: { ...record }, settings: () => ({}) })

/** Enters a value as the doctor does: types an address or a door number, or selects a region. */
function enter(form: ReturnType<typeof createForm>, key: string, text: string): void {
  // `Object.entries` widens the names to `string`. The cast restores `AddressType`, which
  // `onRegionSelected` requires.
  for (const [name, keys] of Object.entries(ADDRESS_KEYS) as [
    AddressType,
    (typeof ADDRESS_KEYS)[AddressType],
  ][]) {
    // With empty `names` the region can't be in the home province, so `text` becomes the region
    // unshortened.
    if (key === keys.codes)
      onRegionSelected(form, name, { codes: [], names: [], fullAddress: text, items: [] })
    if (key === keys.text || key === keys.door) {
      const { field } = findField(definition, key)!
      // Both steps are needed: door numbers rebuild the address on input, while typed addresses
      // are processed on blur.
      form.set(field, key, text, 'input')
      form.blur(field, text)
    }
  }
}

// The keys of `entered` are replayed in the order written. With "another address is entered last",
// the number "1" must go although "幸福小区3栋201" ends with it: the text before it, "幸福小区3栋20", ends
// with a digit, so "1" is just part of "201".
it.each<[what: string, entered: Record<string, string>, currentAdd: string, addressNumber: string]>([
  [
    'the resident lives at the permanent address',
    { permanentAdd: '东岭村', homePlaceNumber: '20号' },
    '东岭村20号',
    '20号',
  ],
  [
    'the resident lives in the region of the permanent address',
    { permanentRegionCodes: '东岭村', homePlaceNumber: '20号', currentRegionCodes: '东岭村' },
    '东岭村20号',
    '20号',
  ],
  [
    'the resident lives at another address',
    { permanentAdd: '东岭村', currentAdd: '幸福小区3栋201', homePlaceNumber: '20号' },
    '幸福小区3栋201',
    '',
  ],
  [
    'another address is entered last',
    { permanentAdd: '东岭村', homePlaceNumber: '1', currentAdd: '幸福小区3栋201' },
    '幸福小区3栋201',
    '',
  ],
  [
    'the resident lives in another region',
    { permanentAdd: '东岭村', homePlaceNumber: '20号', currentRegionCodes: '西河村' },
    '西河村',
    '',
  ],
  [
    'the region is selected after the door number was typed',
    { homePlaceNumber: '20号', addressNumber: '20号', currentRegionCodes: '西河村' },
    '西河村20号',
    '20号',
  ],
])('determines the current address: %s', (_, entered, currentAdd, addressNumber) => {
  const form = createForm()
  for (const [key, text] of Object.entries(entered)) enter(form, key, text)
  expect(form.record).toMatchObject({ currentAdd, addressNumber })
})

// In the second case, "东" drops the number and the retyped original brings it back. In the third,
// "20" is the stored number again, so the permanent address must return to its former text instead
// of becoming "东岭村20号院20".
it.each<[what: string, key: string, entries: string[], changed: object]>([
  ['the new address also ends with it', 'currentAdd', ['东岭村三组20号'], { currentAdd: '东岭村三组20号' }],
  ['a typo in the address is corrected', 'currentAdd', ['东', '东岭村20号'], {}],
  ['the doctor types it again, and the address doesn’t end with it', 'homePlaceNumber', ['2', '20'], {}],
])('keeps the door number if %s', (_, key, entries, changed) => {
  const record = {
    permanentAdd: '东岭村20号院',
    homePlaceNumber: '20',
    currentAdd: '东岭村20号',
    addressNumber: '20号',
  }
  // The regions are derived as for a stored archive: "东岭村" for the current address, but the whole
  // "东岭村20号院" for the permanent one, since it doesn't end with "20".
  const form = createForm({ ...record, ...getAddressRegions(record) })
  for (const text of entries) enter(form, key, text)
  expect(form.record).toMatchObject({ ...record, ...changed })
})

it.each<[what: string, entered: [key: string, text: string][]]>([
  [
    'the permanent address',
    [
      ['permanentAdd', '东岭'],
      ['permanentAdd', '东岭村'],
    ],
  ],
  [
    'its door number',
    [
      ['permanentAdd', '东岭村'],
      ['homePlaceNumber', '2'],
      ['homePlaceNumber', '20'],
    ],
  ],
  [
    'a permanent address with a door number',
    [
      ['permanentAdd', '西河村'],
      ['homePlaceNumber', '20号'],
      ['permanentAdd', '东岭村'],
    ],
  ],
])('updates the copied current address after %s was corrected', (_, entered) => {
  const form = createForm({ currentAdd: '', addressNumber: '' })
  for (const [key, text] of entered) enter(form, key, text)
  // The first case enters no door number, so the expected number defaults to an empty text.
  const { permanentAdd, homePlaceNumber = '' } = form.record
  expect(form.record).toMatchObject({ currentAdd: permanentAdd, addressNumber: homePlaceNumber })
})

it('appends the door number to an address that lacks it, even after a typo in the number', () => {
  const form = createForm({ currentAdd: '南村3号', addressNumber: '3号', currentAddRegionText: '南村' })
  enter(form, 'currentAdd', '西村')
  // The address is rebuilt as region plus number on each input, so the steps don't pile up to
  // "西村33号". This needs the blur of "西村" to have replaced the region "南村" first.
  for (const text of ['3', '', '3', '3号']) enter(form, 'addressNumber', text)
  expect(form.record.currentAdd).toBe('西村3号')
})

it('removes the door number when the resident moves, and doesn’t restore it after later corrections', () => {
  const record = { permanentAdd: '东岭村20号', currentAdd: '东岭村20号' }
  const numbers = { homePlaceNumber: '20号', addressNumber: '20号' }
  const form = createForm({ ...record, ...numbers, ...getAddressRegions({ ...record, ...numbers }) })
  enter(form, 'currentAdd', '西河村')
  // The current region is now "西河村", which differs from "东岭村", so `copyPermanentDoorNumber` must
  // not fill in "21号".
  enter(form, 'homePlaceNumber', '21号')
  enter(form, 'currentAdd', '西河村三组')
  expect(form.record).toMatchObject({ currentAdd: '西河村三组', addressNumber: '' })

  // Neither address contains "20号" and no region is stored. The number is cleared because it
  // equals the permanent one.
  const formWithoutRegion = createForm({ ...numbers, permanentAdd: '荷花村', currentAdd: '荷花村' })
  enter(formWithoutRegion, 'currentAdd', '阳光小区3栋')
  expect(formWithoutRegion.record.addressNumber).toBe('')
})

it('keeps the door number that both addresses share while a typo in one of them is corrected', () => {
  const record = {
    permanentAdd: '东岭村20号',
    homePlaceNumber: '20号',
    currentAdd: '东岭村20号',
    addressNumber: '20号',
  }
  const form = createForm({ ...record, ...getAddressRegions(record) })
  // "东岭村20" no longer ends with "20号", so the number is cleared for a moment. Completing the text
  // has to restore it.
  for (const text of ['东岭村20', '东岭村20号']) enter(form, 'currentAdd', text)
  expect(form.record).toMatchObject(record)
})

it('copies the selected village to the current address until the doctor enters another address there', () => {
  const form = createForm({ currentAdd: '', addressNumber: '' })
  enter(form, 'permanentAdd', '柳')
  // The record holds no village code, so `updateRegionCodes` returns before it looks up a path,
  // and the region is just the village's name.
  const selectVillage = (villageName: string) =>
    onVillageSelected(form, 'permanent', { villageCode: '', villageName })
  for (const village of ['柳河村', '柳树村']) selectVillage(village)
  expect(form.record).toMatchObject({ permanentAdd: '柳树村', currentAdd: '柳树村' })
  enter(form, 'currentAdd', '阳光小区')
  selectVillage('柳河村')
  expect(form.record).toMatchObject({ permanentAdd: '柳河村', currentAdd: '阳光小区' })
})

it('removes the former village’s region codes when another village is selected', () => {
  const formerCodes = { permanentRegionCodes: ['A', 'A1'], permanentVillageCode: 'A1' }
  const form = createForm({
    ...formerCodes,
    townCode: 'A',
    townName: '柳溪镇',
    villageCode: 'A1',
    villageName: '柳溪村',
  })
  // The first `fill` in `updateRegionCodes` runs before its `await`, so the result can be checked
  // at once. The town's name differs and the village brings no `townCode`, so code "A" must not
  // survive.
  onVillageSelected(form, 'permanent', { villageCode: 'B1', townName: '双塘镇', villageName: '荷花村' })
  expect(form.record).toMatchObject({
    ...{ permanentRegionCodes: [], permanentVillageCode: 'B1' },
    ...{ townCode: '', townName: '双塘镇', villageCode: 'B1', villageName: '荷花村' },
  })
})

it.each([
  [
    'keeps the town code if both villages are in the same town',
    { townName: '柳溪镇', villageName: '柳河村' },
    'A',
  ],
  [
    'uses the town code of the new village',
    { townName: '双塘镇', townCode: 'B', villageName: '荷花村' },
    'B',
  ],
])('%s', (_, village, townCode) => {
  // A former town code is kept only if the names of the province, city, district and town all
  // match, so both villages share the upper three.
  const regionNames = { provinceName: '云岭省', cityName: '清河市', districtName: '东川县' }
  const form = createForm({
    ...regionNames,
    townCode: 'A',
    townName: '柳溪镇',
    villageCode: 'A1',
    villageName: '柳溪村',
  })
  onVillageSelected(form, 'permanent', { ...regionNames, ...village, villageCode: 'N1' })
  expect(form.record).toMatchObject({ townCode, villageCode: 'N1' })
})

it('clears the current address when the permanent address that was copied there is deleted', () => {
  const form = createForm({ permanentAdd: '', currentAdd: '' })
  for (const text of ['东岭村', '']) enter(form, 'permanentAdd', text)
  expect(form.record).toMatchObject({ permanentAdd: '', currentAdd: '' })
})

it('changes no address when the doctor leaves an input without typing', () => {
  const record = {
    permanentAdd: '东岭村20号院',
    homePlaceNumber: '20',
    currentAdd: '西河村20号院',
    addressNumber: '20',
  }
  const form = createForm({ ...record, ...getAddressRegions(record) })
  // Blurs without `form.set`, so the handlers see unchanged values. Neither address ends with
  // "20", but the current text equals its stored region, which keeps `removeFormerDoorNumber` from
  // clearing the number.
  for (const [key, value] of Object.entries(record)) form.blur(findField(definition, key)!.field, value)
  expect(form.record).toMatchObject(record)
})
