/** What the forms of urine tests and ECG records have in common: whose examination it is. */

import type { Card, Form, FormTable } from '@/forms/types'
import type { ExamListKey } from '@/records/exam-entries'
import type { StoredRecord } from '@/records/stored'

export interface ExamForm {
  kind: 'urineTest' | 'ecgRecord'
  examsIn: ExamListKey
  /** What was found. */
  cards: readonly Card[]
  blank: StoredRecord
}

export const blankIdentity = {
  barcodeNum: '',
  residentName: '',
  certNumId: '',
  examDate: '',
  sex: '',
  age: '',
}

export const WHO = 'who'
export const FOUND = 'found'

export const tableOf = ({ cards, blank }: ExamForm): FormTable => {
  /** What is on the screen belongs to the examination that was looked up, and is stored there. */
  const leaveStored = (form: Form) => {
    if (!form.state.stored) return
    form.state.stored = undefined
    const { barcodeNum, ...others } = { ...blankIdentity, ...blank }
    form.fill(others)
  }
  return {
    cards: [
      {
        title: '体检人',
        tab: WHO,
        fields: [
          {
            kind: 'text',
            label: '体检编号',
            key: 'barcodeNum',
            placeholder: '请输入',
            marked: true,
            on: { input: leaveStored },
          },
          { kind: 'text', label: '居民姓名', key: 'residentName', placeholder: '请输入' },
          { kind: 'text', label: '身份证号码', key: 'certNumId', placeholder: '请输入' },
        ],
      },
      ...cards.map((card) => ({ ...card, tab: FOUND })),
    ],
  }
}
