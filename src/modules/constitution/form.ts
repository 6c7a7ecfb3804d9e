/** The questionnaire on the constitution of somebody over 65: whom it is about, the answers, and what follows. */
import { getAnalysisIdCard } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import type { SetOptions } from '@/config/types'
import { tcmConsultation } from '@/dictionary/tables/constitution-findings'
import { type Rules, required } from '@/forms/checks'
import { bodyMassIndex } from '@/forms/measured/body-mass'
import { fillFrom } from '@/forms/natures'
import { residentBoxes } from '@/forms/resident-boxes'
import type { Form, FormTable, TextField } from '@/forms/types'

const USUAL_AGE = 65

export const oldestAge = ({ oldMenTcm }: SetOptions): number => Number(oldMenTcm?.oldMenAge) || USUAL_AGE

/** The index follows height and weight, and may be corrected until they change again. */
export function renewIndex(form: Form): void {
  const waistline = bodyMassIndex(form.record.weight, form.record.height)
  if (waistline) fillFrom(form, ['weight', 'height'], { waistline })
}

/** Answers false for somebody who is too young for the questionnaire, and says so. */
export function isOldEnough({ record, settings }: Form): boolean {
  const certNumId = text(record.certNumId)
  if (certNumId.length !== 18) return true
  const age = getAnalysisIdCard(certNumId, 'age')
  if (age === '') $toast('身份证校验不通过，请检查身份证')
  if (age === '' || Number(age) >= oldestAge(settings())) return true
  $toast('该居民不是老年人')
  return false
}

const sign = ([key, { label }]: [string, { label: string }]): TextField => ({
  kind: 'text',
  label: `${label}：`,
  key,
  short: true,
})

export const constitutionForm: FormTable = {
  cards: [
    {
      title: '居民',
      fields: [
        ...residentBoxes.map((box) => ({ ...box, marked: true })),
        { kind: 'slot', label: '指导医生', name: 'doctor', key: 'assesDocId', marked: true },
        { kind: 'date', label: '体检日期', key: 'assesTime', marked: true, nature: 'own' },
        {
          kind: 'number',
          label: '身高(CM)',
          key: 'height',
          marked: true,
          short: true,
          placeholder: '请输入',
          on: { blur: renewIndex },
        },
        {
          kind: 'number',
          label: '体重(KG)',
          key: 'weight',
          marked: true,
          short: true,
          placeholder: '请输入',
          nature: 'measured',
          on: { blur: renewIndex },
        },
        {
          kind: 'number',
          label: 'BMI',
          key: 'waistline',
          marked: true,
          short: true,
          nature: 'measured',
          placeholder: '请输入',
        },
        {
          kind: 'derived',
          label: '年龄',
          short: true,
          text: ({ record }) => text(getAnalysisIdCard(record.certNumId, 'age')),
        },
      ],
    },
    {
      title: '问卷',
      fields: [{ kind: 'slot', label: '问卷', name: 'questionnaire', namesItself: true, wide: true }],
    },
    {
      title: '体质与指导',
      fields: [{ kind: 'slot', label: '体质与指导', name: 'results', namesItself: true, wide: true }],
    },
    { title: '四诊', fields: Object.entries(tcmConsultation).map(sign) },
  ],
}

export const constitutionRules: Rules = {
  residentName: required('姓名不能为空'),
  certNumId: required('身份证不能为空'),
  assesDocId: required('医生不能为空'),
  assesTime: required('体检日期不能为空'),
  height: required('身高不能为空'),
  weight: required('体重不能为空'),
  waistline: required('BMI不能为空'),
}
