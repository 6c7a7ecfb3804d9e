import { toText } from '@/common/values'
import { createOptions } from '@/dictionary/options/option'
import type { FieldHandler } from '@/forms/types'
import { clearFieldsWhile, combineHandlers, withUndo } from '@/forms/way-back'
import { type CheckupCard, type CheckupField, createTabCards } from '../cards'

const section = 'healthEvaluation'

const assessments = createOptions('1 体内无异常', '2 有异常')
const VERDICT = `${section}.hlthAssmt`
export const FINDINGS_KEY = `${section}.cerebrovascularDiseaseDesc`

const isWritten = (lines: unknown) => [lines].flat().some((line) => toText(line).trim())

const judgeFirst = withUndo([VERDICT], [FINDINGS_KEY], (form, lines, before) => {
  if (isWritten(lines) && !isWritten(before?.[FINDINGS_KEY])) form.fill({ [VERDICT]: '2' })
})

/** The first text contradicts that nothing was found, until it is taken back. The doctor can still say otherwise. */
const judge: FieldHandler = (form, lines, before) => {
  judgeFirst(form, lines, before)
  if (!isWritten(lines)) form.undoEntries.delete(judgeFirst)
}

/** Risk factors that say more in a text of their own. */
const targets = [
  { code: '5', key: `${section}.descr1`, label: '减体重目标', placeholder: '减体重...' },
  { code: '6', key: `${section}.descr2`, label: '建议接种疫苗', placeholder: '建议接种疫苗...' },
  { code: '7', key: `${section}.descr3`, label: '其他危险因素', placeholder: '其他...' },
] as const

const has = (code: string) => ({ key: `${section}.riskControl`, has: code }) as const

export const evaluation: readonly CheckupCard[] = createTabCards('/healthevaluation', [
  {
    title: '健康评价',
    right: '/healthassessment',
    fields: [
      {
        kind: 'choice',
        label: '健康评价',
        key: VERDICT,
        options: () => assessments,
        wide: true,
      },
      {
        kind: 'slot',
        label: '异常',
        name: 'abnormalities',
        key: FINDINGS_KEY,
        namesItself: true,
        wide: true,
        on: { input: judge },
      },
    ],
  },
  {
    title: '健康指导',
    nature: 'usual',
    right: '/healthguide',
    fields: [
      {
        kind: 'choices',
        label: '健康指导',
        key: `${section}.healthGuide`,
        options: 'zhidaoList',
        asList: true,
        wide: true,
      },
    ],
  },
  {
    title: '危险因素控制',
    nature: 'usual',
    right: '/riskcontrol',
    fields: [
      {
        kind: 'choices',
        label: '危险因素控制',
        key: `${section}.riskControl`,
        options: 'weixianList',
        asList: true,
        wide: true,
        on: {
          change: combineHandlers(targets.map(({ code, key }) => clearFieldsWhile({ not: has(code) }, key))),
        },
      },
      ...targets.map(
        ({ code, key, label, placeholder }): CheckupField => ({
          kind: 'text',
          label,
          key,
          placeholder,
          show: has(code),
        }),
      ),
    ],
  },
  {
    title: '备注',
    right: '/remark',
    fields: [{ kind: 'text', label: '备注', key: `${section}.descr`, lines: 3, wide: true }],
  },
])
