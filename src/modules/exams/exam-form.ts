/** What the forms of urine tests and ECG records have in common: whose examination it is. */
import type { Card, FieldHandler, Form, FormDefinition } from '@/forms/types'
import type { StoredRecord } from '@/records/stored'

export interface ExamForm {
  kind: 'urineTest' | 'ecgRecord'
  /** What was found. */
  cards: readonly Card[]
  blank: StoredRecord
  /** All that was read from the value under a key: another one in its place leaves nothing of that. */
  foundWith: Readonly<Record<string, readonly string[]>>
  /** Notes what its rules have to know of the record that was put into the form. */
  opened?: (form: Form) => void
}

const blankIdentity = {
  barcodeNum: '',
  residentName: '',
  certNumId: '',
  examDate: '',
  sex: '',
  age: '',
}

export const PERSON_TAB = 'who'
export const FINDINGS_TAB = 'found'

/** What was known of an examination with what is filled in now. What is left open was perhaps found before. */
export function mergeFindings(
  { blank, foundWith }: ExamForm,
  known: StoredRecord,
  record: StoredRecord,
): StoredRecord {
  const filled = Object.entries(record).filter(([key, value]) => value !== (blank[key] ?? ''))
  const outdated = filled.flatMap(([key]) => (known[key] ? (foundWith[key] ?? []) : []))
  return {
    ...known,
    ...Object.fromEntries(outdated.map((key) => [key, blank[key]])),
    ...Object.fromEntries(filled),
  }
}

/** Without a record a new one. */
export function loadExam({ blank, opened }: ExamForm, form: Form, record: StoredRecord = {}): void {
  const known = Object.keys(record).map((key) => [key, { text: '', day: '' }])
  form.load({ ...blankIdentity, ...blank, ...record }, Object.fromEntries(known))
  form.state.stored = record.barcodeNum
  form.state.residentSince = Date.now()
  opened?.(form)
}

export const createExamFormDefinition = ({ cards }: ExamForm, renumbered?: FieldHandler): FormDefinition => ({
  cards: [
    {
      title: '体检人',
      tab: PERSON_TAB,
      fields: [
        {
          kind: 'text',
          label: '体检编号',
          key: 'barcodeNum',
          placeholder: '请输入',
          digits: true,
          marked: true,
          on: { blur: renumbered },
        },
        { kind: 'text', label: '居民姓名', key: 'residentName', placeholder: '请输入' },
        { kind: 'text', label: '身份证号码', key: 'certNumId', placeholder: '请输入' },
      ],
    },
    ...cards.map((card) => ({ ...card, tab: FINDINGS_TAB })),
  ],
})
