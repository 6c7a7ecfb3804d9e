/** The form of a constitution record: the resident, the questionnaire, the results, and the signs. */
import { getAnalysisIdCard } from '@/common/id-card'
import { toText } from '@/common/values'
import { tcmConsultation } from '@/dictionary/tables/constitution-findings'
import { createBodyMassIndexHandler } from '@/forms/measurements/body-mass'
import { residentIdentityFields } from '@/forms/resident-identity-fields'
import type { FormDefinition, TextField } from '@/forms/types'

// Despite its name, `waistline` contains the body mass index.
const updateBodyMassIndex = createBodyMassIndexHandler({ weight: 'waistline' })

/**
 * Takes an entry of `tcmConsultation`: its key becomes the record's key, and of its value only the
 * label is used, with a full-width colon added.
 */
const createSignField = ([key, { label }]: [string, { label: string }]): TextField => ({
  kind: 'text',
  label: `${label}：`,
  key,
  short: true,
})

/**
 * Height and weight run the same handler when the doctor leaves them, since the index depends on
 * both: 170 cm and 65 kg make about 22.5. The BMI field has no handler and remains an ordinary
 * number field. The shared identity fields are copied before they are marked, so other forms that
 * use them aren't affected. The last card has one text field for each entry of `tcmConsultation`,
 * in that table's order, so a new entry there appears here without further changes.
 */
export const constitutionForm: FormDefinition = {
  cards: [
    {
      title: '居民',
      fields: [
        ...residentIdentityFields.map((field) => ({ ...field, marked: true })),
        { kind: 'slot', label: '指导医生', name: 'doctor', key: 'assesDocId', marked: true },
        { kind: 'date', label: '体检日期', key: 'assesTime', marked: true, nature: 'own' },
        {
          kind: 'number',
          label: '身高(CM)',
          key: 'height',
          marked: true,
          short: true,
          placeholder: '请输入',
          on: { blur: updateBodyMassIndex },
        },
        {
          kind: 'number',
          label: '体重(KG)',
          key: 'weight',
          marked: true,
          short: true,
          placeholder: '请输入',
          nature: 'measured',
          on: { blur: updateBodyMassIndex },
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
          // Worked out from the ID number whenever it is needed. The field has no key, so the age
          // isn't stored in the record and can't contradict the number.
          text: ({ record }) => toText(getAnalysisIdCard(record.certNumId, 'age')),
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
    { title: '四诊', fields: Object.entries(tcmConsultation).map(createSignField) },
  ],
}
