import type { OptionListName } from '@/dictionary'
import { clearFieldsWhile } from '@/forms/undo'
import { type CheckupCard, createTabCards } from '../cards'
import type { Checkup } from '../record'

type HealthKey = keyof Checkup['healthy'] & string
/** Keys of diseases that have a remark. The remark of `kidneyDisease` has the key `kidneyDiseaseCode`, and so on. */
type DiseaseKey = HealthKey extends infer Suffixed
  ? Suffixed extends `${infer Base}Code`
    ? Base
    : never
  : never

interface DiseaseGroup {
  title: string
  permission: string
  key: DiseaseKey & HealthKey
  options: OptionListName
  /** Code of the option that has a remark. */
  other: string
  /** Code of the option that excludes all others. Undefined if only one option can be selected. */
  none?: string
}

// biome-ignore format: one line per group is easier to read
const diseaseGroups: readonly DiseaseGroup[] = [
  { title: '脑血管疾病', permission: '/bloodvessel', key: 'cerebrovascularDisease', options: 'naoxueguanList', none: '1', other: '6' },
  { title: '肾脏疾病', permission: '/kidneydisease', key: 'kidneyDisease', options: 'shenzangList', none: '1', other: '6' },
  { title: '心脏疾病', permission: '/heartdisease', key: 'heartDisease', options: 'xinzangList', none: '1', other: '7' },
  { title: '血管疾病', permission: '/vasculardisease', key: 'vascularDisease', options: 'xueguanList', none: '1', other: '4' },
  { title: '眼部疾病', permission: '/eyedisease', key: 'eyeDisease', options: 'yanbuList1', none: '1', other: '5' },
  { title: '慢病', permission: '/chronicDisease', key: 'chronicDisease', options: 'chronicDiseaseList', none: '7', other: '6' },
  { title: '神经系统疾病', permission: '/nervousdisease', key: 'otherNeurologicalDisease', options: 'shenjingList', other: '2' },
  { title: '其他系统疾病', permission: '/othersdisease', key: 'otherSystemicDiseases', options: 'otherDiseasesone', other: '2' },
]

export const healthProblemCards: readonly CheckupCard[] = createTabCards(
  '/healthproblem',
  diseaseGroups.map(({ title, permission, key, options, none, other }) => {
    const remarkKey = `healthy.${key}Code` as const
    const otherSelectedCondition = { key: `healthy.${key}`, has: other } as const
    const field = {
      label: title,
      key: `healthy.${key}`,
      options,
      wide: true,
      remark: { key: remarkKey, enable: otherSelectedCondition },
      on: { change: clearFieldsWhile({ not: otherSelectedCondition }, remarkKey) },
    } as const satisfies Partial<CheckupCard['fields'][number]>
    return {
      title,
      permission,
      fields: [
        none
          ? { ...field, kind: 'choices', asList: true, exclusive: { code: none, how: 'swap' } }
          : { ...field, kind: 'choice' },
      ],
    }
  }),
)
