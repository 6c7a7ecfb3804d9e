import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { type Form, findField, type MultipleChoiceField, type ResidentField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import { createContractForm } from './form'
import { useContractResident } from './use-contract-resident'

const LI = { residentName: '李秀英', certNumId: '11011919480315012X' }
const OTHER = '110119197003150158'
const details = { phone: '139', contractorId: 'C1', infoNum: 'L1', partybName: LI.residentName }
const none = { phone: '', contractorId: '', infoNum: '' }

const services = (popClass: string, serNo: string) => ({
  ...{ popClass, popClassName: '' },
  hdoctorSerItemList: [{ serNo, servItemName: `服务${serNo}` }],
})

function openContract(record: object) {
  installTestPlatform()
  const form: Form = useForm({ definition: { cards: [] }, record: { ...record }, settings: () => ({}) })
  const resident = useContractResident(() => form)
  resident.remember()
  return { form, resident }
}

it.each([
  ['another number', 'typedNumber', OTHER, { residentName: LI.residentName, ...none }],
  ['another name', 'typedName', '王伟', { certNumId: '', partybName: '', ...none }],
  ['the same number', 'typedNumber', LI.certNumId.toLowerCase(), details],
  ['the same name', 'typedName', `${LI.residentName} `, details],
] as const)('after %s was typed over a known resident', (_, typed, text, left) => {
  const { form, resident } = openContract({ ...LI, ...details })
  resident[typed](text)
  expect(form.record).toMatchObject(left)
})

it('gives the right resident back what was there of them, and nothing of the wrong one', () => {
  const begun = {
    ...LI,
    ...details,
    partybName: '王伟',
    contract: '137',
    residentType: '05',
    serverPackage: '5',
  }
  const { form, resident } = openContract(begun)
  form.state.fromHistory = true
  const other = { infoNum: 'W1', specPopClass: '06', sex: '1', data: '' }
  resident.chosen({ ...other, residentName: '张三', certNumId: OTHER })
  form.fill({ phone: '138' })
  expect([form.record.contract, form.state.fromHistory]).toEqual(['', false])
  resident.chosen({ ...other, ...LI })
  expect([form.record, form.state.fromHistory]).toMatchObject([begun, true])

  // Somebody without an archive is told by the number alone.
  for (const number of [OTHER, LI.certNumId]) {
    form.fill({ certNumId: number })
    resident.typedNumber(number)
  }
  expect(form.record).toMatchObject(begun)
  for (const name of ['李秀英a', LI.residentName]) {
    form.fill({ residentName: name })
    resident.typedName(name)
  }
  expect(form.record).toMatchObject(begun)
})

it('takes a class away with the last service that has brought it', () => {
  const { form, resident } = openContract({ ...LI, residentType: '05', serverPackage: '5,6' })
  setCachedConfig('serviceData', {
    ccspList: ['4', '5', '6'].map((number) => services(`0${number}`, number)),
  })
  const { field } = findField(createContractForm({ ...resident, chooseServices: () => {} }), 'serverPackage')!
  const tick = (serverPackage: string) => {
    form.set(field, 'serverPackage', serverPackage, 'change')
    return form.record.residentType
  }
  // What was chosen for another class before says nothing new.
  expect([tick('6'), tick('6,5')]).toEqual(['05', '05'])
  form.fill({ residentType: resident.classesWith(['6', '5', '4']), serverPackage: '6,5,4' })
  expect([tick('5'), tick('5,4'), tick('5')]).toEqual(['05', '05,04', '05'])
})

it('keeps what was typed for a new resident when their number is corrected', () => {
  const { form, resident } = openContract({})
  form.fill({ certNumId: OTHER, phone: '138' })
  resident.typedNumber(OTHER)
  resident.typedNumber(LI.certNumId)
  expect(form.record.phone).toBe('138')
})

it('leaves the beginning of a new number that is typed right after the name', () => {
  const { form, resident } = openContract({ ...LI, ...details })
  form.fill({ residentName: '王伟', certNumId: '110' })
  resident.typedName('王伟')
  expect(form.record).toMatchObject({ ...none, certNumId: '110' })
})

it('shows every service that is chosen, also one for another class, and leaves it there once it is unticked', () => {
  const { form, resident } = openContract({ ...LI, residentType: '05', serverPackage: '5,3,9' })
  setCachedConfig('serviceData', {
    ccspList: ['3', '4', '5'].map((number) => services(`0${number}`, number)),
  })
  const { field } = findField(createContractForm({ ...resident, chooseServices: () => {} }), 'serverPackage')!
  const offered = () => form.options((field as MultipleChoiceField).options).map(({ text }) => text)
  expect(offered()).toEqual(['服务5', '服务3'])
  form.set(field, 'serverPackage', '5', 'change')
  expect(offered()).toEqual(['服务5', '服务3'])
  resident.typedName('李四')
  expect(offered()).toEqual([])
})

it('asks whose number was typed before the contract becomes another resident’s', async () => {
  const { form, resident } = openContract({})
  const { feedback } = installTestPlatform()
  const table = createContractForm({ ...resident, chooseServices: () => {} })
  const number = findField(table, 'certNumId')!.field as ResidentField
  const owner = { ...LI, infoNum: '', specPopClass: '', sex: '', data: '' }
  feedback.answers.push(false, true)
  const typed = { residentName: '王伟', certNumId: LI.certNumId }
  for (const left of [{ residentName: '王伟', certNumId: '' }, LI]) {
    form.fill(typed)
    await number.settle?.(form, owner)
    expect(form.record).toMatchObject(left)
  }
  await number.settle?.(form, '11x ')
  expect(form.record.certNumId).toBe('11X')
  expect(feedback.toasts.at(-1)).toBe('无效身份证号码，请检查下')
})
