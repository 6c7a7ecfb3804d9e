/** The parts that the forms of urine tests and ECG records share. */
import type { Card, FieldHandler, Form, FormDefinition } from '@/forms/types'
import type { StoredRecord } from '@/records/stored-record'

export interface ExamForm {
  kind: 'urineTest' | 'ecgRecord'
  /** The cards with the findings. */
  cards: readonly Card[]
  blank: StoredRecord
  /**
   * Maps a key, such as that of the ECG picture, to the keys of findings that were read from its value. They are cleared
   * when the value is replaced.
   */
  dependentKeys: Readonly<Record<string, readonly string[]>>
  /** Runs after a record was loaded into the form. */
  onLoaded?: (form: Form) => void
}

const blankIdentity = {
  barcodeNum: '',
  residentName: '',
  certNumId: '',
  examDate: '',
  sex: '',
  age: '',
}

/** The page shows the cards of both tabs at once, and the popup only the findings. */
export const RESIDENT_TAB = 'who'
export const FINDINGS_TAB = 'found'

/** Adds the entered values to the stored record. Empty inputs don't clear values that were stored before. */
export function mergeFindings(
  { blank, dependentKeys }: ExamForm,
  storedRecord: StoredRecord,
  enteredRecord: StoredRecord,
): StoredRecord {
  const filledEntries = Object.entries(enteredRecord).filter(([key, value]) => value !== (blank[key] ?? ''))
  const outdatedKeys = filledEntries.flatMap(([key]) => (storedRecord[key] ? (dependentKeys[key] ?? []) : []))
  return {
    ...storedRecord,
    ...Object.fromEntries(outdatedKeys.map((key) => [key, blank[key]])),
    ...Object.fromEntries(filledEntries),
  }
}

/**
 * Loads a stored exam into the form, or a blank one if `record` is left out. Stored values get an origin, which
 * distinguishes them from values that are entered later.
 */
export function loadExam({ blank, onLoaded }: ExamForm, form: Form, record: StoredRecord = {}): void {
  const originEntries = Object.keys(record).map((key) => [key, { text: '', day: '' }])
  form.load({ ...blankIdentity, ...blank, ...record }, Object.fromEntries(originEntries))
  form.state.stored = record.barcodeNum
  form.state.residentSince = Date.now()
  onLoaded?.(form)
}

export const createExamFormDefinition = (
  { cards }: ExamForm,
  onExamNumberBlur?: FieldHandler,
): FormDefinition => ({
  cards: [
    {
      title: '体检人',
      tab: RESIDENT_TAB,
      fields: [
        {
          kind: 'text',
          label: '体检编号',
          key: 'barcodeNum',
          placeholder: '请输入',
          digits: true,
          marked: true,
          on: { blur: onExamNumberBlur },
        },
        { kind: 'text', label: '居民姓名', key: 'residentName', placeholder: '请输入' },
        { kind: 'text', label: '身份证号码', key: 'certNumId', placeholder: '请输入' },
      ],
    },
    ...cards.map((card) => ({ ...card, tab: FINDINGS_TAB })),
  ],
})
