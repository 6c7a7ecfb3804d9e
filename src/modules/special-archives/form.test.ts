/*
 * Checks how the archive forms treat a selected resident whose name or number is typed over, and
 * how saving treats an archive that already exists for the resident.
 */
import { expect, it } from 'vitest'
import { type FormRecord, findField } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { installTestPlatform } from '@/platform/testing'
import type { Resident } from '@/widgets/residents'
import { copdArchiveForm, hypertensionArchiveForm } from './form'
import { saveSpecialArchive } from './save'

const LI = { residentName: '李秀英', certNumId: '11010519491231002X', infoNum: 'L1' }

it.each<[key: string, text: string, expected: FormRecord]>([
  ['certNumId', '110119197003150158', { residentName: '', certNumId: '110119197003150158', infoNum: '' }],
  ['residentName', '李秀', { residentName: '李秀', certNumId: '', infoNum: '' }],
])(
  'clears the other values of the selected resident when another %s is typed',
  (key, text, expectedValues) => {
    const form = useForm({
      definition: copdArchiveForm.form,
      record: copdArchiveForm.blank,
      settings: () => ({}),
    })
    const { field } = findField(copdArchiveForm.form, key)!
    if (field.kind !== 'resident') throw new Error(key)
    // Settling with a resident object also fills `infoNum`, which typing must clear again below.
    field.settle?.(form, LI as Resident)
    expect(form.record).toMatchObject(LI)
    form.set(field, key, text, 'input')
    expect(form.record).toMatchObject(expectedValues)
  },
)

it('merges the entered values into an archive that another doctor has created meanwhile', () => {
  installTestPlatform()
  const { blank, opening } = hypertensionArchiveForm
  // Passes the same initial values as `read` and `shown`, so only the resident and the entered
  // values count as changes in `now`, as if each doctor had opened an empty page.
  const saveNewArchive = (name: string, doctorNo: string, enteredValues: FormRecord) => {
    const initialValues = { ...blank, ...opening({ name, doctorNo }) }
    return saveSpecialArchive(hypertensionArchiveForm, {
      read: initialValues,
      shown: initialValues,
      now: { ...initialValues, ...LI, ...enteredValues },
    })
  }
  const firstValues = { createPer: 'D2', createName: '李国栋', documentDate: '2024-05-06', height: '160' }
  saveNewArchive('李国栋', 'D2', firstValues)
  // The second doctor enters only a weight. Her opening value D1 for `respDocId` isn't a change,
  // so D2 from the first save must survive.
  const { record } = saveNewArchive('周明慧', 'D1', { weight: '60' })
  expect(record).toMatchObject({ ...firstValues, weight: '60', respDocId: 'D2' })
})
