/*
 * Tests how the contract's values follow its resident while names and ID numbers are typed or
 * picked. openContract puts a record into a form and registers its resident; the tests then call
 * the handlers directly, or through fields from createContractForm. Details must be cleared for
 * another resident, come back for the first one, and survive mere corrections. The other tests
 * cover the population classes that services add, the services on offer, and the question about a
 * number's owner.
 */
import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { type Form, findField, type MultipleChoiceField, type ResidentField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import { createContractForm } from './form'
import { useContractResident } from './use-contract-resident'

const LI = { residentName: '李秀英', certNumId: '11011919480315012X' }
const OTHER_ID_NUMBER = '110119197003150158'
const knownDetails = { phone: '139', contractorId: 'C1', infoNum: 'L1', partybName: LI.residentName }
const emptyDetails = { phone: '', contractorId: '', infoNum: '' }

const createPackage = (popClass: string, serNo: string) => ({
  ...{ popClass, popClassName: '' },
  hdoctorSerItemList: [{ serNo, servItemName: `服务${serNo}` }],
})

function openContract(record: object) {
  installTestPlatform()
  // The form itself has no cards. Tests that need a field take it from createContractForm and pass
  // it to the form.
  const form: Form = useForm({ definition: { cards: [] }, record: { ...record }, settings: () => ({}) })
  const resident = useContractResident(() => form)
  // Must run when the record is in the form and before a handler is called, since the handlers
  // compare what is typed with this resident.
  resident.setCurrentResident()
  return { form, resident }
}

// The lower-case 'x' and the space after the name are differences in writing, not another person,
// so those two cases must keep the details.
it.each([
  ['another number', 'onNumberTyped', OTHER_ID_NUMBER, { residentName: LI.residentName, ...emptyDetails }],
  ['another name', 'onNameTyped', '王伟', { certNumId: '', partybName: '', ...emptyDetails }],
  ['the same number', 'onNumberTyped', LI.certNumId.toLowerCase(), knownDetails],
  ['the same name', 'onNameTyped', `${LI.residentName} `, knownDetails],
] as const)(
  'clears the contract’s details only if the typed text belongs to another resident: %s',
  (_, handler, text, expectedValues) => {
    const { form, resident } = openContract({ ...LI, ...knownDetails })
    resident[handler](text)
    expect(form.record).toMatchObject(expectedValues)
  },
)

it('restores the contract’s values when its resident is selected again after a mistake', () => {
  const openedValues = {
    ...LI,
    ...knownDetails,
    partybName: '王伟',
    contract: '137',
    residentType: '05',
    serverPackage: '5',
  }
  const { form, resident } = openContract(openedValues)
  // Marks the contract as copied from an earlier one. This mark belongs to the resident, so it
  // must go and come back with the values.
  form.state.fromHistory = true
  // The archive's `infoNum` and class differ from the contract's 'L1' and '05', which shows below
  // that the contract's own values are restored, not the archive's.
  const archiveValues = { infoNum: 'W1', specPopClass: '06', sex: '1', data: '' }
  resident.onResidentSelected({ ...archiveValues, residentName: '张三', certNumId: OTHER_ID_NUMBER })
  // Entered for the other resident, so it must not end up in the first resident's contract, which
  // expects '139' again.
  form.fill({ phone: '138' })
  expect([form.record.contract, form.state.fromHistory]).toEqual(['', false])
  resident.onResidentSelected({ ...archiveValues, ...LI })
  expect([form.record, form.state.fromHistory]).toMatchObject([openedValues, true])

  // Types the ID numbers of two residents without archives.
  for (const number of [OTHER_ID_NUMBER, LI.certNumId]) {
    // Fills in the number before calling the handler, in the same order as the form's own
    // `settle`.
    form.fill({ certNumId: number })
    resident.onNumberTyped(number)
  }
  expect(form.record).toMatchObject(openedValues)
  // A typing mistake in the name first counts as another person, and the corrected name must bring
  // the values back.
  for (const name of ['李秀英a', LI.residentName]) {
    form.fill({ residentName: name })
    resident.onNameTyped(name)
  }
  expect(form.record).toMatchObject(openedValues)
})

it('keeps a population class that a service has added only while the service is selected', () => {
  const { form, resident } = openContract({ ...LI, residentType: '05', serverPackage: '5,6' })
  setCachedConfig('serviceData', {
    ccspList: ['4', '5', '6'].map((number) => createPackage(`0${number}`, number)),
  })
  const { field } = findField(createContractForm({ ...resident, openServices: () => {} }), 'serverPackage')!
  const selectServices = (serverPackage: string) => {
    // Setting the value with 'change' runs the field's change handlers, through which deselecting
    // a service can remove a class.
    form.set(field, 'serverPackage', serverPackage, 'change')
    return form.record.residentType
  }
  // These services were already in the contract, so they add no class.
  expect([selectServices('6'), selectServices('6,5')]).toEqual(['05', '05'])
  // Of these services, only 4 is new to the contract, so only its class 04 counts as added by a
  // service.
  form.fill({ residentType: resident.addServiceClasses(['6', '5', '4']), serverPackage: '6,5,4' })
  // Without service 4 its class goes, with it the class returns. Class 05 stays throughout because
  // the contract already had it.
  expect([selectServices('5'), selectServices('5,4'), selectServices('5')]).toEqual(['05', '05,04', '05'])
})

it('keeps entered values when a new resident’s ID number is corrected', () => {
  const { form, resident } = openContract({})
  // The contract opened without a resident, so the telephone number belongs to whoever is being
  // entered, and a second number is a correction of the first.
  form.fill({ certNumId: OTHER_ID_NUMBER, phone: '138' })
  resident.onNumberTyped(OTHER_ID_NUMBER)
  resident.onNumberTyped(LI.certNumId)
  expect(form.record.phone).toBe('138')
})

it('keeps the first digits of an ID number that the doctor types right after another name', () => {
  const { form, resident } = openContract({ ...LI, ...knownDetails })
  // The number already differs from the opened resident's when the name handler runs. It must
  // stay, whereas the former resident's full number would be cleared.
  form.fill({ residentName: '王伟', certNumId: '110' })
  resident.onNameTyped('王伟')
  expect(form.record).toMatchObject({ ...emptyDetails, certNumId: '110' })
})

it('keeps offering the contract’s services, even those for other population classes and deselected ones', () => {
  const { form, resident } = openContract({ ...LI, residentType: '05', serverPackage: '5,3,9' })
  setCachedConfig('serviceData', {
    ccspList: ['3', '4', '5'].map((number) => createPackage(`0${number}`, number)),
  })
  const { field } = findField(createContractForm({ ...resident, openServices: () => {} }), 'serverPackage')!
  const getOfferedNames = () => form.options((field as MultipleChoiceField).options).map(({ text }) => text)
  // Class 05 offers service 5, and 3 is there because the contract has it. Service 9 has no name
  // in the service data, and 4 is neither offered nor selected.
  expect(getOfferedNames()).toEqual(['服务5', '服务3'])
  form.set(field, 'serverPackage', '5', 'change')
  // Service 3 is deselected now but was in the value before the change, so it can be selected
  // again.
  expect(getOfferedNames()).toEqual(['服务5', '服务3'])
  resident.onNameTyped('李四')
  // Another resident must not inherit the classes, the selection or the former services, so
  // nothing is left to offer.
  expect(getOfferedNames()).toEqual([])
})

it('asks before the contract is assigned to the owner of a typed ID number', async () => {
  const { form, resident } = openContract({})
  const { feedback } = installTestPlatform()
  const definition = createContractForm({ ...resident, openServices: () => {} })
  const numberField = findField(definition, 'certNumId')!.field as ResidentField
  const owner = { ...LI, infoNum: '', specPopClass: '', sex: '', data: '' }
  // The answers are used in order: the first round declines and loses just the number, the second
  // accepts and takes the owner's name.
  feedback.answers.push(false, true)
  const typedValues = { residentName: '王伟', certNumId: LI.certNumId }
  for (const expectedValues of [{ residentName: '王伟', certNumId: '' }, LI]) {
    // Fills in both values again in each round, because the declined first round has emptied the
    // number.
    form.fill(typedValues)
    await numberField.settle?.(form, owner)
    expect(form.record).toMatchObject(expectedValues)
  }
  // An invalid number is still normalized and kept, so the doctor can correct it after the
  // message.
  await numberField.settle?.(form, '11x ')
  expect(form.record.certNumId).toBe('11X')
  expect(feedback.toasts.at(-1)).toBe('无效身份证号码，请检查下')
})
