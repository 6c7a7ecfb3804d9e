/** Kinds of drugs by the disease that they are for, and their names. */
import { getDictionaryMap } from '@/config/cache'
import { createOptions, type OptionItem } from '@/dictionary/options/option'

interface TypeNode extends OptionItem {
  sort?: unknown
  children?: readonly TypeNode[]
}

const kind = (name: `${string} ${string}`, ...types: `${string} ${string}`[]): TypeNode[] =>
  createOptions(name).map((item) => ({ ...item, children: createOptions(...types) }))

/** Until the server's dictionary is downloaded. */
const drugDefaultData: readonly TypeNode[] = [
  ...kind(
    '1 高血压',
    '10 其他',
    '11 钙拮抗剂',
    '12 ACEI',
    '13 ARB',
    '14 利尿剂',
    '15 β阻滞剂',
    '16 复方制剂',
    '17 中枢交感抑制剂',
    '18 α阻滞剂',
    '19 α+β阻滞剂',
  ),
  ...kind(
    '2 糖尿病',
    '21 磺脲类',
    '22 双胍类',
    '23 α–葡萄糖苷酶抑制剂',
    '24 胰岛素增敏剂',
    '25 非磺酰脲类促胰岛素分泌剂',
    '26 胰岛素类',
    '27 中药',
    '28 其他',
  ),
  ...kind('31 结核病'),
  ...kind('41 精神障碍'),
  ...kind('6 慢阻肺', '61 吸入', '62 口服', '63 雾化', '64 输液'),
  ...kind('51 其他'),
]

const downloaded = (): readonly TypeNode[] | undefined =>
  getDictionaryMap().find(({ code }) => code === 'app_medicine_type')?.children

const toOption = ({ dictKey, dictValue, value, text }: TypeNode): OptionItem => ({
  value: dictKey || value,
  text: dictValue || text,
})

const placeOf = ({ sort }: TypeNode) => {
  const place = Number.parseFloat(String(sort))
  return Number.isNaN(place) ? Number.POSITIVE_INFINITY : place
}

const inOrder = (nodes: readonly TypeNode[]) =>
  nodes.toSorted((a, b) => (placeOf(a) === placeOf(b) ? 0 : placeOf(a) - placeOf(b)))

export interface MedicineTypeGroup {
  title: string
  types: OptionItem[]
}

/** What can be chosen, under the disease that it is for; at the end what has no further division. */
export function getMedicineTypes(): MedicineTypeGroup[] {
  const nodes = inOrder(downloaded() ?? drugDefaultData)
  const divided = nodes.filter(({ children }) => children?.length)
  const others = nodes.filter((node) => !divided.includes(node))
  const groups = divided.map((node) => ({
    title: toOption(node).text,
    types: inOrder(node.children ?? []).map(toOption),
  }))
  return others.length ? [...groups, { title: '其他种类', types: others.map(toOption) }] : groups
}

const withNames = (nodes: readonly TypeNode[], parent = ''): [code: string, name: string][] =>
  nodes.flatMap((node) => {
    const { value, text } = toOption(node)
    return [[value, parent ? `${parent} / ${text}` : text], ...withNames(node.children ?? [], text)]
  })

/** "高血压 / 钙拮抗剂"; the empty text for a code that nobody knows. */
export function getMedicineTypeName(code: string): string {
  const types = downloaded()
  return withNames(types?.length ? types : drugDefaultData).find(([known]) => known === code)?.[1] ?? ''
}

/** Each kind of visit has a key of its own for the type of a drug; rows that come from another keep theirs. */
const TYPE_KEYS = ['medicationType', 'hyptensMedicineType', 'diabatesMedicineType']

export const medicineTypeOf = (row: Record<string, unknown>, ownKey: string): string =>
  String([ownKey, ...TYPE_KEYS].map((key) => row[key]).find(Boolean) ?? '')

/** The type under the own key and under those of other visits that the row holds, which would bring an old one back. */
export const medicineTypeFields = (row: Record<string, unknown>, ownKey: string, code: string) =>
  Object.fromEntries([ownKey, ...TYPE_KEYS.filter((key) => key in row)].map((key) => [key, code]))
