/** Who carries the visit out. The record keeps the doctor's name beside the number. */
import { getDoctorList } from '@/config/cache'
import type { SelectField } from '@/forms/types'

const doctors = () => getDoctorList().map(({ name, doctorNo }) => ({ text: name, value: String(doctorNo) }))

export const doctorField: SelectField<'flupDocId'> = {
  kind: 'select',
  label: '随访医生',
  key: 'flupDocId',
  options: doctors,
  searchable: true,
  on: {
    change: (form, value) =>
      form.fill({ flupDoc: doctors().find((doctor) => doctor.value === value)?.text ?? '' }),
  },
}
