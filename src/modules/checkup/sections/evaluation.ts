/*
 * Defines the health evaluation tab, with cards for the assessment, the guidance, the risk factors
 * and a remark. Input in the findings passes through `onFindingsInput`, which can change the
 * assessment and uses the form's `undoEntries` to restore it. For risk factors with details, one
 * condition per code both shows the text field and, negated, clears it.
 */
import { toText } from '@/common/values'
import { createOptions } from '@/dictionary/options/option'
import type { FieldHandler } from '@/forms/types'
import { clearFieldsWhile, combineHandlers, withUndo } from '@/forms/undo'
import { type CheckupCard, type CheckupField, createTabCards } from '../cards'

const sectionKey = 'healthEvaluation'

const assessmentOptions = createOptions('1 体内无异常', '2 有异常')
const ASSESSMENT_KEY = `${sectionKey}.hlthAssmt`
export const ASSESSMENT_FINDINGS_KEY = `${sectionKey}.cerebrovascularDiseaseDesc`

/**
 * Texts are trimmed and then compared as a whole, so ' 正常 ' is no finding, but '血压正常' is one.
 */
const TEXTS_WITHOUT_FINDING = ['', '无', '正常', '无异常', '未见异常', '体内无异常']
/**
 * Takes a single text or a list of lines. One line with a finding is enough, and an empty list has
 * none.
 */
const hasFinding = (lines: unknown) =>
  [lines].flat().some((line) => !TEXTS_WITHOUT_FINDING.includes(toText(line).trim()))

/**
 * The first list names the field that the handler fills, the second the field on which this
 * depends.
 */
const markAsAbnormal = withUndo([ASSESSMENT_KEY], [ASSESSMENT_FINDINGS_KEY], (form, findings, before) => {
  // Acts only on the step from no finding to a finding. Changing '无' to '骨折' fills in '2', but
  // extending '骨折' later leaves the assessment alone, so a choice that the doctor has made since
  // then isn't overwritten.
  if (hasFinding(findings) && !hasFinding(before?.[ASSESSMENT_FINDINGS_KEY]))
    form.fill({ [ASSESSMENT_KEY]: '2' })
})

/**
 * The first finding changes the assessment to "有异常", and deleting it restores the former assessment. The doctor can
 * change it at any time.
 */
const onFindingsInput: FieldHandler = (form, findings, before) => {
  markAsAbnormal(form, findings, before)
  // Must come after the call above, which still needs the entry to restore the assessment. Once
  // it's removed, the next first finding starts afresh with the assessment selected by then.
  if (!hasFinding(findings)) form.undoEntries.delete(markAsAbnormal)
}

/** Risk factors with a text field for details. */
const riskFactorsWithText = [
  { code: '5', key: `${sectionKey}.descr1`, label: '减体重目标', placeholder: '减体重...' },
  { code: '6', key: `${sectionKey}.descr2`, label: '建议接种疫苗', placeholder: '建议接种疫苗...' },
  { code: '7', key: `${sectionKey}.descr3`, label: '其他危险因素', placeholder: '其他...' },
] as const

/**
 * For code '5', the condition is met while the selected risk factors include '5'. Deselecting it
 * hides `descr1` and clears its text.
 */
const createRiskSelectedCondition = (code: string) =>
  ({ key: `${sectionKey}.riskControl`, has: code }) as const

export const evaluationCards: readonly CheckupCard[] = createTabCards('/healthevaluation', [
  {
    title: '健康评价',
    permission: '/healthassessment',
    fields: [
      {
        kind: 'choice',
        label: '健康评价',
        key: ASSESSMENT_KEY,
        options: () => assessmentOptions,
        wide: true,
      },
      {
        kind: 'slot',
        label: '异常',
        name: 'abnormalities',
        key: ASSESSMENT_FINDINGS_KEY,
        namesItself: true,
        wide: true,
        on: { input: onFindingsInput },
      },
    ],
  },
  {
    title: '健康指导',
    nature: 'usual',
    permission: '/healthguide',
    fields: [
      {
        kind: 'choices',
        label: '健康指导',
        key: `${sectionKey}.healthGuide`,
        options: 'zhidaoList',
        asList: true,
        wide: true,
      },
    ],
  },
  {
    title: '危险因素控制',
    nature: 'usual',
    permission: '/riskcontrol',
    fields: [
      {
        kind: 'choices',
        label: '危险因素控制',
        key: `${sectionKey}.riskControl`,
        options: 'weixianList',
        asList: true,
        wide: true,
        on: {
          change: combineHandlers(
            riskFactorsWithText.map(({ code, key }) =>
              clearFieldsWhile({ not: createRiskSelectedCondition(code) }, key),
            ),
          ),
        },
      },
      ...riskFactorsWithText.map(
        ({ code, key, label, placeholder }): CheckupField => ({
          kind: 'text',
          label,
          key,
          placeholder,
          show: createRiskSelectedCondition(code),
        }),
      ),
    ],
  },
  {
    title: '备注',
    permission: '/remark',
    fields: [{ kind: 'text', label: '备注', key: `${sectionKey}.descr`, lines: 3, wide: true }],
  },
])
