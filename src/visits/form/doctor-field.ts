/** Who carries the visit out. The record keeps the doctor's name beside the number. */
import { getDoctorList } from '@/config/cache'
import type { OptionItem } from '@/dictionary'
import type { Form, SelectField } from '@/forms/types'

/** Also who carried out an earlier visit and is no longer on the list, so that the form can name them. */
function doctors({ record }: Form): OptionItem[] {
  const listed = getDoctorList().map(({ name, doctorNo }) => ({ text: name, value: String(doctorNo) }))
  const value = String(record.flupDocId ?? '')
  const isKnown = !value || !record.flupDoc || listed.some((doctor) => doctor.value === value)
  return isKnown ? listed : [...listed, { text: String(record.flupDoc), value }]
}

export const doctorField: SelectField<'flupDocId'> = {
  kind: 'select',
  label: '随访医生',
  key: 'flupDocId',
  options: doctors,
  searchable: true,
  on: {
    change: (form, value) =>
      form.fill({ flupDoc: doctors(form).find((doctor) => doctor.value === value)?.text ?? '' }),
  },
}
