/*
 * Checks how the two fields that choose a visit's resident clear and fill the record. Each test
 * gets a new form and platform from openForm, then imitates the doctor: form.set with 'input' runs
 * the field's input handler, and settle receives either the typed text or the resident found for
 * it.
 */
import { expect, it } from 'vitest'
import { useForm } from '@/forms/use-form'
import { registerPages } from '@/navigation/registry'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { residentFields } from './resident-fields'

const [nameField, idNumberField] = residentFields
/**
 * Only detail keys that the record already has are blanked, so these are the three that openForm
 * puts in.
 */
const blankDetails = { divisionId: '', infoNum: '', residentId: '' }
const zhang = {
  residentName: '张伟',
  certNumId: '110119196003150158',
  infoNum: 'Z1',
  specPopClass: '4',
  sex: '1',
}

// Without a registered archive page, offerNewArchive shows a toast and asks nothing.
registerPages([{ path: '/pages/demo/info/index', title: '', load: () => Promise.reject(new Error()) }])

function openForm() {
  const { feedback } = installTestPlatform()
  const details = { divisionId: 'G1', infoNum: 'L1', residentId: 'L2' }
  const li = { residentName: '李秀英', certNumId: '110119194803150123', ...details }
  const form = useForm({
    definition: { cards: [{ title: '基本信息', fields: residentFields }] },
    record: li,
    settings: () => ({}),
  })
  return { form, feedback }
}

it('never combines a name with another resident’s details', async () => {
  const { form, feedback } = openForm()
  form.set(nameField!, 'residentName', '赵', 'input')
  expect(form.record).toEqual({ residentName: '赵', certNumId: '', ...blankDetails })
  await nameField!.settle?.(form, '赵')
  expect(form.record.certNumId).toBe('')
  expect(feedback.questions).toHaveLength(1)

  await nameField!.settle?.(form, { ...zhang, data: '' })
  // Zhang's values are laid over the blanks: infoNum ends as Z1, while divisionId and residentId
  // stay empty.
  expect(form.record).toEqual({ ...blankDetails, ...zhang })
})

it('opens a new resident’s archive on top of the visit, without saving the visit', async () => {
  const { form, feedback } = openForm()
  feedback.answers = [true]
  await platform.navigation.open('/visit')
  form.set(nameField!, 'residentName', '赵', 'input')
  expect(await nameField!.settle?.(form, '赵')).toBe(false)
  // The first entry is the visit, whose query has no name, so the archive page didn't replace it.
  expect(platform.navigation.pages().map(({ query }) => query.residentName)).toEqual([undefined, '赵'])
})

it('fills in the name for an ID number, and keeps the current name if the number is unknown', () => {
  const { form, feedback } = openForm()
  form.set(idNumberField!, 'certNumId', '11x ', 'input')
  idNumberField!.settle?.(form, '11x ')
  // Typing an ID number blanks the details but not the name, and settling turns '11x ' into '11X'.
  expect(form.record).toEqual({ residentName: '李秀英', certNumId: '11X', ...blankDetails })
  idNumberField!.settle?.(form, { ...zhang, data: '' })
  expect(form.record.residentName).toBe('张伟')
  expect(feedback.questions).toEqual([])
})
