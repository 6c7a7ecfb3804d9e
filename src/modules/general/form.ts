/** The form of general-population visits, in the order of the paper form. */
import type { OptionListName } from '@/dictionary'
import { getDictionaryEntries } from '@/dictionary/dictionary-options'
import { getDicVal } from '@/forms/codes'
import { toCodes } from '@/forms/conditions'
import { createBloodPressureField } from '@/forms/measurements/blood-pressure'
import type { Form, FormCondition, FormDefinition, OptionSource, ValueNature } from '@/forms/types'
import { inCareCondition } from '@/visits/form/common-fields'
import { fillInAdditionalVisitDate, updateNextVisitDateWithUndo } from '@/visits/form/dates'
import { doctorField } from '@/visits/form/doctor-field'
import { residentFields } from '@/visits/form/resident-fields'
import type { blankGeneralVisit } from './record'
import { BACKEND_SUPPORT } from './server-fields'

/**
 * Ties the field keys to the blank visit, so a misspelt key, or one that the blank visit lacks,
 * fails the type check.
 */
type GeneralVisitKey = keyof typeof blankGeneralVisit

/**
 * Creates an option source that returns the server's dictionary, or `fallbackList` until the dictionary is downloaded.
 */
const createDictionaryOptionSource =
  (code: string, fallbackList: OptionListName): OptionSource =>
  (form) => {
    // The dictionary is looked up on each call and not when the form is defined, so a field
    // switches from the fallback list to the server's options once they are there.
    const entries = getDictionaryEntries(code)
    // An empty dictionary counts as not downloaded, so the field doesn't end up without options.
    if (!entries.length) return form.options(fallbackList)
    // Gives the server's entries the value and text that options need, and keeps their other
    // properties. An entry with dictKey "3", dictValue "其他" and no value or text becomes value "3"
    // with text "其他". An empty value or text is replaced too, because of the ||.
    return entries.map((entry) => ({
      ...entry,
      value: entry.value || entry.dictKey,
      text: entry.text || entry.dictValue,
    }))
  }

/** Shows a field only if the server supports it. */
const getSupportCondition = (field: keyof typeof BACKEND_SUPPORT): FormCondition<never> => ({ state: field })

/**
 * Returns "own" for hidden fields, so that their values aren't copied into the next visit: the doctor couldn't correct
 * them.
 */
const getNatureIfSupported = (nature: ValueNature, field: keyof typeof BACKEND_SUPPORT): ValueNature =>
  BACKEND_SUPPORT[field] ? nature : 'own'

/**
 * Matched against the texts of options, since the code of "其他" can differ between lists. The
 * spelling must equal the option's text, or the field for the free text stays hidden.
 */
const OTHER_OPTION = '其他'
/**
 * Used by the symptoms field to exclude the other options, and by deselectNoSymptoms for visits
 * that already hold both.
 */
const NO_SYMPTOMS_OPTION = '无症状'

/**
 * Options of the health guidance. The condition for showing "其他指导" needs the same list, because the code of "其他" depends
 * on it.
 */
const healthGuidanceOptions = createDictionaryOptionSource('health_guide', 'healthGuide')

/**
 * Looks in the same list that the symptoms field offers, so the code is comparable with the
 * selected ones.
 */
const getSymptomCode = (form: Form, text: string) => getDicVal(form.options('zzList'), text)

/** Deselects "无症状" if symptoms are selected as well. Stored visits may have both. */
export function deselectNoSymptoms(form: Form): void {
  const { discomfortSymptoms } = form.record
  const noSymptomsCode = getSymptomCode(form, NO_SYMPTOMS_OPTION)
  // The record holds the selected codes as one text with commas, so it is split here and joined
  // again below.
  const selectedCodes = toCodes(discomfortSymptoms)
  // A single code can't contradict itself, so "无症状" alone stays selected. Symptoms without "无症状"
  // are left as they are too.
  if (selectedCodes.length < 2 || !selectedCodes.includes(noSymptomsCode)) return
  // If "无症状" had code 1, a stored "1,4,5" would become "4,5". The symptoms win, because they say
  // more than the general answer.
  const symptomCodes = selectedCodes.filter((code) => code !== noSymptomsCode)
  form.fill({ discomfortSymptoms: symptomCodes.join(',') })
  // The free text is shown only while "其他" is selected. Without this step, a text that no longer
  // belongs to a selected symptom would stay in the record, out of the doctor's sight.
  if (!symptomCodes.includes(getSymptomCode(form, OTHER_OPTION))) form.fill({ symptomOther: '' })
}

/**
 * True once an outcome other than "继续随访" is chosen. The check for an empty value is needed because
 * a blank outcome isn't "继续随访" either, and would otherwise ask for a reason before the doctor has
 * answered. The reason and its free text both use this condition, so they appear and vanish
 * together.
 */
const visitsDiscontinuedCondition: FormCondition<'visitEffect'> = {
  all: [
    getSupportCondition('visitEffect'),
    { not: { key: 'visitEffect', is: '' } },
    { not: { key: 'visitEffect', chosen: '继续随访', of: 'sfValueList' } },
  ],
}

/**
 * A condition with "chosen" names an option by its text and the list in which to find its code.
 * That list must be the one the other field offers: if the options of "健康指导" change, the condition
 * of "其他指导" has to change with them. Support by the server is used in two ways. The show
 * conditions refer to it by name, while the natures and the title of the last card are worked out
 * once, when this module loads. The next visit date is shown whenever the server has no outcome
 * field, and otherwise depends on inCareCondition.
 */
export const generalForm: FormDefinition<GeneralVisitKey> = {
  hiddenFields: 'commonVisit',
  cards: [
    {
      title: '基本信息',
      fields: [
        ...residentFields,
        {
          kind: 'date',
          label: '随访日期',
          key: 'followupDate',
          nature: 'own',
          marked: true,
          on: { change: updateNextVisitDateWithUndo },
        },
        {
          kind: 'choice',
          label: '随访方式',
          key: 'followupMeth',
          nature: getNatureIfSupported('passing', 'followupMeth'),
          options: 'sfTypeList',
          show: getSupportCondition('followupMeth'),
          marked: true,
        },
        {
          kind: 'choice',
          label: '转归',
          key: 'visitEffect',
          options: 'sfValueList',
          show: getSupportCondition('visitEffect'),
          marked: true,
        },
        {
          kind: 'choice',
          label: '转归原因',
          key: 'noVisitReason',
          options: 'sfCauseList',
          show: visitsDiscontinuedCondition,
        },
        {
          kind: 'text',
          label: '其他转归原因',
          key: 'noVisitReasonOther',
          show: {
            all: [
              visitsDiscontinuedCondition,
              { key: 'noVisitReason', chosen: OTHER_OPTION, of: 'sfCauseList' },
            ],
          },
        },
      ],
    },
    {
      title: '体征',
      nature: 'measured',
      fields: [
        createBloodPressureField(['systolicPressure', 'diastolicPressure'], { marked: true }),
        {
          kind: 'number',
          label: '心率(次/分钟)',
          key: 'heartRate',
          placeholder: '当前心率',
          marked: true,
        },
        { kind: 'number', label: '身高(CM)', key: 'height', nature: 'lasting', marked: true, short: true },
        { kind: 'number', label: '体重(KG)', key: 'weight', marked: true, short: true },
        { kind: 'number', label: '腰围(CM)', key: 'waistline', short: true },
        {
          kind: 'derived',
          label: '体质指数(BMI)',
          key: 'bodyMassIndex',
          short: true,
          // An index of 22.5 is shown as "22.5". Zero, an empty text and a missing value all show
          // the hint that it is calculated automatically.
          text: ({ record }) => String(record.bodyMassIndex || '自动计算'),
        },
      ],
    },
    {
      title: '生活方式',
      nature: 'usual',
      fields: [
        {
          kind: 'choice',
          label: '吸烟情况',
          key: 'smokingStatus',
          options: 'smokeStatus',
          marked: true,
        },
        {
          kind: 'number',
          label: '日吸烟量(支)',
          key: 'dailySmokNum',
          show: {
            all: [
              getSupportCondition('dailySmokNum'),
              { key: 'smokingStatus', chosen: '吸烟', of: 'smokeStatus' },
            ],
          },
        },
        {
          kind: 'choice',
          label: '饮酒情况',
          key: 'drinkingStatus',
          options: 'drinkStatus',
          marked: true,
        },
        {
          kind: 'number',
          label: '日饮酒量(两)',
          key: 'drinkDaily',
          show: {
            all: [
              getSupportCondition('drinkDaily'),
              { not: { key: 'drinkingStatus', chosen: '从不', of: 'drinkStatus' } },
            ],
          },
        },
        {
          kind: 'choice',
          label: '运动频率',
          key: 'exerciseFrequency',
          options: createDictionaryOptionSource('phy_exer_frq', 'exerciseRate'),
          marked: true,
        },
        {
          kind: 'choice',
          label: '饮食情况',
          key: 'dietStatus',
          options: createDictionaryOptionSource('eating_habits', 'eatUsual'),
          marked: true,
        },
        { kind: 'choice', label: '睡眠情况', key: 'sleepStatus', options: 'xinliStatusList', marked: true },
        {
          kind: 'choice',
          label: '心理调整',
          key: 'mentalState',
          options: createDictionaryOptionSource('psych_adjst', 'xinliStatusList'),
          show: getSupportCondition('mentalState'),
          marked: true,
        },
        {
          kind: 'choice',
          label: '遵医行为',
          key: 'obeyDoctor',
          options: createDictionaryOptionSource('compli_beh', 'xinliStatusList'),
          show: getSupportCondition('obeyDoctor'),
          marked: true,
        },
      ],
    },
    {
      title: '症状与健康指导',
      nature: 'passing',
      fields: [
        {
          kind: 'choices',
          label: '近期不适症状',
          key: 'discomfortSymptoms',
          options: 'zzList',
          exclusive: { text: NO_SYMPTOMS_OPTION, how: 'swap' },
          marked: true,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他症状',
          key: 'symptomOther',
          placeholder: '其他症状',
          show: { key: 'discomfortSymptoms', chosen: OTHER_OPTION, of: 'zzList' },
          wide: true,
        },
        {
          kind: 'choices',
          label: '健康指导',
          key: 'healthGuidance',
          options: healthGuidanceOptions,
          wide: true,
        },
        {
          kind: 'text',
          label: '其他指导',
          key: 'healthGuidanceOther',
          placeholder: '其他指导',
          show: { key: 'healthGuidance', chosen: OTHER_OPTION, of: healthGuidanceOptions },
          wide: true,
        },
      ],
    },
    {
      title: BACKEND_SUPPORT.flupDoc ? '随访医生及下次随访时间' : '下次随访时间',
      fields: [
        {
          ...doctorField,
          nature: getNatureIfSupported('lasting', 'flupDoc'),
          show: getSupportCondition('flupDoc'),
        },
        {
          kind: 'date',
          label: '下次随访日期',
          key: 'nextFlupDate',
          nature: 'own',
          show: { any: [{ not: getSupportCondition('visitEffect') }, inCareCondition] },
          action: { label: '追加随访', run: fillInAdditionalVisitDate },
        },
        {
          kind: 'photo',
          label: '拍照',
          key: 'photo',
          show: { all: [getSupportCondition('followPhoto'), { setting: 'followPhoto' }] },
        },
        {
          kind: 'signature',
          label: '签名',
          key: 'residentSigna',
          show: {
            all: [
              { setting: 'followResidentSignaImg' },
              { setting: 'appOptionConfig.commonFollowUpResidentSignaImg.value' },
            ],
          },
        },
      ],
    },
  ],
}
