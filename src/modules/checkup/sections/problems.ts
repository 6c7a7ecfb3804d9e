/*
 * Builds one card per disease group for the check-up's health problem tab, from a table that names
 * the option list and the codes with special meaning. Each row becomes a card with a single field
 * under `healthy.`, and createTabCards ties the cards to '/healthproblem'. The code for "other"
 * controls the remark, which is open to input and keeps its text only while that code is chosen.
 */
import type { OptionListName } from '@/dictionary'
import { clearFieldsWhile } from '@/forms/way-back'
import { type CheckupCard, createTabCards } from '../cards'
import type { Checkup } from '../record'

/**
 * Intersecting with `string` drops number and symbol keys, so a key can be used inside the
 * template literal types below.
 */
type Key = keyof Checkup['healthy'] & string
/** A disease's remark stands under the same name with "Code" behind it. */
type Disease = Key extends infer Name ? (Name extends `${infer Group}Code` ? Group : never) : never

interface Group {
  title: string
  right: string
  /**
   * Must exist in `healthy` both as it stands and with "Code" behind it, so a group without a
   * remark field doesn't compile.
   */
  key: Disease & Key
  options: OptionListName
  /** The choice that has a remark. */
  other: string
  /** The choice that excludes the others, where several can be made. */
  none?: string
}

// biome-ignore format: a table reads best with a line for each group
const groups: readonly Group[] = [
  { title: '脑血管疾病', right: '/bloodvessel', key: 'cerebrovascularDisease', options: 'naoxueguanList', none: '1', other: '6' },
  { title: '肾脏疾病', right: '/kidneydisease', key: 'kidneyDisease', options: 'shenzangList', none: '1', other: '6' },
  { title: '心脏疾病', right: '/heartdisease', key: 'heartDisease', options: 'xinzangList', none: '1', other: '7' },
  { title: '血管疾病', right: '/vasculardisease', key: 'vascularDisease', options: 'xueguanList', none: '1', other: '4' },
  { title: '眼部疾病', right: '/eyedisease', key: 'eyeDisease', options: 'yanbuList1', none: '1', other: '5' },
  { title: '慢病', right: '/chronicDisease', key: 'chronicDisease', options: 'chronicDiseaseList', none: '7', other: '6' },
  { title: '神经系统疾病', right: '/nervousdisease', key: 'otherNeurologicalDisease', options: 'shenjingList', other: '2' },
  { title: '其他系统疾病', right: '/othersdisease', key: 'otherSystemicDiseases', options: 'otherDiseasesone', other: '2' },
]

export const problems: readonly CheckupCard[] = createTabCards(
  '/healthproblem',
  groups.map(({ title, right, key, options, none, other }) => {
    const remark = `healthy.${key}Code` as const
    // Used twice, so that enabling and clearing can't drift apart. For eye disease, the remark
    // `healthy.eyeDiseaseCode` is enabled while `healthy.eyeDisease` has '5', and a change that
    // leaves '5' out clears it.
    const hasOther = { key: `healthy.${key}`, has: other } as const
    const field = {
      label: title,
      key: `healthy.${key}`,
      options,
      wide: true,
      remark: { key: remark, enable: hasOther },
      on: { change: clearFieldsWhile({ not: hasOther }, remark) },
    } as const satisfies Partial<CheckupCard['fields'][number]>
    // The presence of `none` decides the kind of field: with it, several codes can be chosen and
    // the `none` code excludes the rest. The two groups without it, nervous system and other
    // systems, take a single choice.
    return {
      title,
      right,
      fields: [
        none
          ? { ...field, kind: 'choices', asList: true, exclusive: { code: none, how: 'swap' } }
          : { ...field, kind: 'choice' },
      ],
    }
  }),
)
