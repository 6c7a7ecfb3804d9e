import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { type ChoicesField, type Form, fieldWith, type ResidentField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import { contractForm } from './form'
import { useContractResident } from './use-contract-resident'

const LI = { residentName: '李秀英', certNumId: '11011919480315012X' }
const OTHER = '110119197003150158'
const details = { phone: '139', contractorId: 'C1', infoNum: 'L1', partybName: LI.residentName }
const none = { phone: '', contractorId: '', infoNum: '' }

function openContract(record: object) {
  installTestPlatform()
  const form: Form = useForm({ table: { cards: [] }, record: { ...record }, settings: () => ({}) })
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
  const services = (popClass: string, serNo: string) => ({
    ...{ popClass, popClassName: '' },
    hdoctorSerItemList: [{ serNo, servItemName: `服务${serNo}` }],
  })
  setCachedConfig('serviceData', {
    ccspList: ['3', '4', '5'].map((number) => services(`0${number}`, number)),
  })
  const { field } = fieldWith(contractForm({ ...resident, chooseServices: () => {} }), 'serverPackage')!
  const offered = () => form.options((field as ChoicesField).options).map(({ text }) => text)
  expect(offered()).toEqual(['服务5', '服务3'])
  form.set(field, 'serverPackage', '5', 'change')
  expect(offered()).toEqual(['服务5', '服务3'])
  resident.typedName('李四')
  expect(offered()).toEqual([])
})

it('asks whose number was typed before the contract becomes another resident’s', async () => {
  const { form, resident } = openContract({})
  const { feedback } = installTestPlatform()
  const table = contractForm({ ...resident, chooseServices: () => {} })
  const number = fieldWith(table, 'certNumId')!.field as ResidentField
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
