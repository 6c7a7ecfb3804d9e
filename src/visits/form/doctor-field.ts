import { getDoctorOptions } from '@/dictionary/dictionary-options'
import type { SelectField } from '@/forms/types'

/** The record also stores the doctor's name, for doctors who are no longer on the list. */
export const doctorField: SelectField<'flupDocId' | 'flupDoc'> = {
  kind: 'select',
  label: '随访医生',
  key: 'flupDocId',
  nameKey: 'flupDoc',
  options: getDoctorOptions,
  searchable: true,
}
