/** The form of a COPD screening: the resident's data and the questionnaire. */
import { getDoctorOptions } from '@/dictionary/dictionary-options'
import { createOptions } from '@/dictionary/options/option'
import { createQuestionFields, type Questionnaire } from '@/forms/questions/questionnaire'
import type { Card, FormDefinition } from '@/forms/types'
import { createEmptyTexts } from '@/records/blank'
import { residentFields } from '@/visits/form/resident-fields'

/**
 * The card of resident data takes its permitted keys from this object, so a new field there needs
 * a blank value here first. Most values are empty texts. The total is the number 0, and result '0'
 * is the code that is stored when no examination is needed.
 */
export const blankScreening = {
  ...createEmptyTexts('id', 'residentName', 'certNumId', 'sexCode', 'birthday', 'mobileNumber'),
  ...createEmptyTexts('registerUserId', 'registerUserName', 'registerUnit', 'followupDate'),
  registerType: '1',
  ...createEmptyTexts('height', 'weight', 'bmi', 'regionCode', 'divisionId'),
  totalScore: 0,
  result: '0',
  ...createEmptyTexts(
    'question1',
    'question2',
    'question3',
    'question4',
    'question5',
    'question6',
    'question7',
  ),
  status: '0',
  whether: '1',
  ...createEmptyTexts(
    'inputUnit',
    'inputDate',
    'inputUser',
    'lastModifyUnit',
    'lastModifyUser',
    'lastModifyDate',
  ),
}

const sexOptions = createOptions('1 男', '2 女')
/**
 * The blank screening has registerType '1', so 户籍 is the initial choice.
 */
const registerTypeOptions = createOptions('1 户籍', '2 医疗', '3 其他')

/**
 * The key type makes a misspelt or unknown key a compile error. The registering doctor takes two
 * keys, the number in registerUserId and the name in registerUserName, and both have to stay in
 * step when either is filled by code.
 */
const residentCard: Card<keyof typeof blankScreening> = {
  title: '基本信息',
  fields: [
    ...residentFields,
    { kind: 'choice', label: '性别', key: 'sexCode', options: () => sexOptions },
    { kind: 'date', label: '出生日期', key: 'birthday' },
    { kind: 'text', label: '本人电话', key: 'mobileNumber' },
    { kind: 'choice', label: '登记方式', key: 'registerType', options: () => registerTypeOptions },
    {
      kind: 'select',
      label: '登记人员',
      key: 'registerUserId',
      nameKey: 'registerUserName',
      options: getDoctorOptions,
      searchable: true,
    },
    { kind: 'date', label: '登记日期', key: 'followupDate', nature: 'own' },
    { kind: 'number', label: '身高(cm)', key: 'height' },
    { kind: 'number', label: '体重(kg)', key: 'weight', nature: 'measured' },
    { kind: 'number', label: 'BMI', key: 'bmi', nature: 'measured' },
    { kind: 'date', label: '录入日期', key: 'inputDate', nature: 'own' },
    { kind: 'text', label: '录入人员', key: 'inputUser', nature: 'own' },
  ],
}

/**
 * Only the second card depends on the questionnaire, so a server's own questions change its title
 * and fields but not the resident's data. The total is a slot rather than an input, since the
 * stored score is calculated from the answers on saving.
 */
export const createScreeningForm = ({ title, questions }: Questionnaire): FormDefinition => ({
  cards: [
    residentCard,
    {
      title,
      fields: [
        ...createQuestionFields(questions),
        { kind: 'slot', name: 'total', label: '总分', wide: true },
      ],
    },
  ],
})
