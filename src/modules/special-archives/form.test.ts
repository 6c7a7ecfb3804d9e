import { expect, it } from 'vitest'
import { type FormRecord, fieldWith } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import type { Resident } from '@/widgets/residents'
import { copdArchive } from './form'

const LI = { residentName: '李秀英', certNumId: '11010519491231002X', infoNum: 'L1' }

it.each<[typed: string, text: string, left: FormRecord]>([
  ['certNumId', '110119197003150158', { residentName: '', certNumId: '110119197003150158', infoNum: '' }],
  ['residentName', '李秀', { residentName: '李秀', certNumId: '', infoNum: '' }],
])('leaves nothing of a chosen resident beside another %s', (key, text, left) => {
  const form = useForm({ table: copdArchive.form, record: copdArchive.blank, settings: () => ({}) })
  const { field } = fieldWith(copdArchive.form, key)!
  if (field.kind !== 'resident') throw new Error(key)
  field.settle?.(form, LI as Resident)
  expect(form.record).toMatchObject(LI)
  form.set(field, key, text, 'input')
  expect(form.record).toMatchObject(left)
})
