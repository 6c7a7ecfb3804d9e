/*
 * Builds the urine test form from the value definitions, so a value added there gets its field and
 * its blank text here.
 */
import type { Field } from '@/forms/types'
import type { ExamForm } from '../exam-form'
import { urineValueDefinitions } from './values'

const toField = ({ key, label, shows }: (typeof urineValueDefinitions)[number]): Field => {
  if (!shows) return { kind: 'text', label, key, nature: 'measured', placeholder: '请输入...' }
  // "- +" becomes two options, each stored as the text it shows. They are split once per field,
  // not on every call.
  const options = shows.split(' ').map((value) => ({ value, text: value }))
  return {
    kind: 'choice',
    label,
    key,
    nature: 'measured',
    options: () => options,
    clearable: true,
    orElse: '其他值',
    placeholder: '请输入...',
  }
}

export const urineForm: ExamForm = {
  kind: 'urineTest',
  blank: Object.fromEntries(urineValueDefinitions.map(({ key }) => [key, ''])),
  dependentKeys: {},
  cards: [{ title: '尿液数据', fields: urineValueDefinitions.map(toField) }],
}
