import { expect, it } from 'vitest'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import type { Resident } from '@/widgets/residents'
import { copdArchiveForm, hypertensionArchiveForm } from './form'
import { saveSpecialArchive } from './save'

const LI = { residentName: '李秀英', certNumId: '11010519491231002X', infoNum: 'L1' }

it.each<[typed: string, text: string, left: FormRecord]>([
  ['certNumId', '110119197003150158', { residentName: '', certNumId: '110119197003150158', infoNum: '' }],
  ['residentName', '李秀', { residentName: '李秀', certNumId: '', infoNum: '' }],
])('leaves nothing of a chosen resident beside another %s', (key, text, left) => {
  const form = useForm({
    definition: copdArchiveForm.form,
    record: copdArchiveForm.blank,
    settings: () => ({}),
  })
  const { field } = findField(copdArchiveForm.form, key)!
  if (field.kind !== 'resident') throw new Error(key)
  field.settle?.(form, LI as Resident)
  expect(form.record).toMatchObject(LI)
  form.set(field, key, text, 'input')
  expect(form.record).toMatchObject(left)
})

it('takes from a new archive only what the doctor has written when the resident got one meanwhile', () => {
  installTestPlatform()
  const { blank, opening } = hypertensionArchiveForm
  const begin = (name: string, doctorNo: string, written: FormRecord) => {
    const shown = { ...blank, ...opening({ name, doctorNo }) }
    return saveSpecialArchive(hypertensionArchiveForm, {
      read: shown,
      shown,
      now: { ...shown, ...LI, ...written },
    })
  }
  const first = { createPer: 'D2', createName: '李国栋', documentDate: '2024-05-06', height: '160' }
  begin('李国栋', 'D2', first)
  const { record } = begin('周明慧', 'D1', { weight: '60' })
  expect(record).toMatchObject({ ...first, weight: '60', respDocId: 'D2' })
})
