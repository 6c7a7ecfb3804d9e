import { expect, it } from 'vitest'
import { useForm } from '@/forms/use-form'
import { registerPages } from '@/navigation/registry'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { residentFields } from './resident-fields'

const [name, number] = residentFields
const nobody = { divisionId: '', infoNum: '', residentId: '' }
const zhang = {
  residentName: '张伟',
  certNumId: '110119196003150158',
  infoNum: 'Z1',
  specPopClass: '4',
  sex: '1',
}

registerPages([{ path: '/pages/demo/info/index', title: '', load: () => Promise.reject(new Error()) }])

function open() {
  const { feedback } = installTestPlatform()
  const known = { divisionId: 'G1', infoNum: 'L1', residentId: 'L2' }
  const li = { residentName: '李秀英', certNumId: '110119194803150123', ...known }
  const form = useForm({
    definition: { cards: [{ title: '基本信息', fields: residentFields }] },
    record: li,
    settings: () => ({}),
  })
  return { form, feedback }
}

it('never joins a name to what belongs to somebody else', async () => {
  const { form, feedback } = open()
  form.set(name!, 'residentName', '赵', 'input')
  expect(form.record).toEqual({ residentName: '赵', certNumId: '', ...nobody })
  await name!.settle?.(form, '赵')
  expect(form.record.certNumId).toBe('')
  expect(feedback.questions).toHaveLength(1)

  await name!.settle?.(form, { ...zhang, data: '' })
  expect(form.record).toEqual({ ...nobody, ...zhang })
})

it('leaves the visit open below the new archive, and saves nothing meanwhile', async () => {
  const { form, feedback } = open()
  feedback.answers = [true]
  await platform.navigation.open('/visit')
  form.set(name!, 'residentName', '赵', 'input')
  expect(await name!.settle?.(form, '赵')).toBe(false)
  expect(platform.navigation.pages().map(({ query }) => query.residentName)).toEqual([undefined, '赵'])
})

it('finds the name for an ID number, and keeps the typed one when nobody has it', () => {
  const { form, feedback } = open()
  form.set(number!, 'certNumId', '11x ', 'input')
  number!.settle?.(form, '11x ')
  expect(form.record).toEqual({ residentName: '李秀英', certNumId: '11X', ...nobody })
  number!.settle?.(form, { ...zhang, data: '' })
  expect(form.record.residentName).toBe('张伟')
  expect(feedback.questions).toEqual([])
})
