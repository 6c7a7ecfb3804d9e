/*
 * Runs the two identity fields of a visit in a form on a test platform. The cases type into a
 * field, then call its settle by hand with either the typed text or a found resident, and check
 * which parts of the identity remain.
 */
import { expect, it } from 'vitest'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import { residentFields } from './resident-fields'

const [name, number] = residentFields
const zhang = {
  residentName: '张伟',
  certNumId: '110119196003150158',
  infoNum: '',
  specPopClass: '',
  data: '',
  sex: '',
}

function open() {
  const { feedback } = installTestPlatform()
  const form = useForm({
    table: { cards: [{ title: '基本信息', fields: residentFields }] },
    record: { residentName: '李秀英', certNumId: '110119194803150123', divisionId: 'G1' },
    settings: () => ({}),
  })
  return { form, feedback }
}

it('never joins a name to the ID number of somebody else', async () => {
  const { form, feedback } = open()
  form.set(name!, 'residentName', '赵', 'input')
  expect(form.record).toEqual({ residentName: '赵', certNumId: '', divisionId: '' })
  // Plain text stands for a name that matched nobody: settling asks one question about a new
  // archive and leaves the ID number empty.
  await name!.settle?.(form, '赵')
  expect(form.record.certNumId).toBe('')
  expect(feedback.questions).toHaveLength(1)

  await name!.settle?.(form, zhang)
  expect(form.record).toEqual({ residentName: '张伟', certNumId: zhang.certNumId, divisionId: '' })
})

it('finds the name for an ID number, and keeps the typed one when nobody has it', () => {
  const { form, feedback } = open()
  // Input here clears only the grid, so the name still stands until a resident is found.
  form.set(number!, 'certNumId', '1', 'input')
  number!.settle?.(form, '1')
  expect(form.record).toEqual({ residentName: '李秀英', certNumId: '1', divisionId: '' })
  number!.settle?.(form, zhang)
  expect(form.record.residentName).toBe('张伟')
  expect(feedback.questions).toEqual([])
})
