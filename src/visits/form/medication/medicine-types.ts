/** Types of drugs, grouped by disease. */
import { getDictionaryMap } from '@/config/cache'
import { createOptions, type OptionItem } from '@/dictionary/options/option'

interface MedicineTypeNode extends OptionItem {
  sort?: unknown
  children?: readonly MedicineTypeNode[]
}

const createTypeGroup = (
  name: `${string} ${string}`,
  ...types: `${string} ${string}`[]
): MedicineTypeNode[] => createOptions(name).map((item) => ({ ...item, children: createOptions(...types) }))

/** Used until the server's dictionary is downloaded. */
const drugDefaultData: readonly MedicineTypeNode[] = [
  ...createTypeGroup(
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
  ...createTypeGroup(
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
  ...createTypeGroup('31 结核病'),
  ...createTypeGroup('41 精神障碍'),
  ...createTypeGroup('6 慢阻肺', '61 吸入', '62 口服', '63 雾化', '64 输液'),
  ...createTypeGroup('51 其他'),
]

const getDownloadedTypes = (): readonly MedicineTypeNode[] | undefined =>
  getDictionaryMap().find(({ code }) => code === 'app_medicine_type')?.children

const toOption = ({ dictKey, dictValue, value, text }: MedicineTypeNode): OptionItem => ({
  value: dictKey || value,
  text: dictValue || text,
})

const getSortNumber = ({ sort }: MedicineTypeNode) => {
  const sortNumber = Number.parseFloat(String(sort))
  return Number.isNaN(sortNumber) ? Number.POSITIVE_INFINITY : sortNumber
}

const sortTypeNodes = (nodes: readonly MedicineTypeNode[]) =>
  nodes.toSorted((a, b) => (getSortNumber(a) === getSortNumber(b) ? 0 : getSortNumber(a) - getSortNumber(b)))

export interface MedicineTypeGroup {
  title: string
  types: OptionItem[]
}

/** Returns the types of drugs by disease. Types without subtypes form the last group. */
export function getMedicineTypes(): MedicineTypeGroup[] {
  const nodes = sortTypeNodes(getDownloadedTypes() ?? drugDefaultData)
  const nodesWithChildren = nodes.filter(({ children }) => children?.length)
  const nodesWithoutChildren = nodes.filter((node) => !nodesWithChildren.includes(node))
  const groups = nodesWithChildren.map((node) => ({
    title: toOption(node).text,
    types: sortTypeNodes(node.children ?? []).map(toOption),
  }))
  return nodesWithoutChildren.length
    ? [...groups, { title: '其他种类', types: nodesWithoutChildren.map(toOption) }]
    : groups
}

const listTypeCodesAndNames = (
  nodes: readonly MedicineTypeNode[],
  parentName = '',
): [code: string, name: string][] =>
  nodes.flatMap((node) => {
    const { value, text } = toOption(node)
    return [
      [value, parentName ? `${parentName} / ${text}` : text],
      ...listTypeCodesAndNames(node.children ?? [], text),
    ]
  })

/** Returns a name such as "高血压 / 钙拮抗剂", or an empty text for an unknown code. */
export function getMedicineTypeName(code: string): string {
  const types = getDownloadedTypes()
  return (
    listTypeCodesAndNames(types?.length ? types : drugDefaultData).find(
      ([listedCode]) => listedCode === code,
    )?.[1] ?? ''
  )
}

/**
 * Each kind of visit has its own key for the drug type. A row that was copied from another kind keeps the former key.
 */
const ALL_DRUG_TYPE_KEYS = ['medicationType', 'hyptensMedicineType', 'diabatesMedicineType']

export const getMedicineType = (row: Record<string, unknown>, currentTypeKey: string): string =>
  String([currentTypeKey, ...ALL_DRUG_TYPE_KEYS].map((key) => row[key]).find(Boolean) ?? '')

/**
 * Returns fields that set the type under all keys that the row has. Otherwise, another key would still hold the old
 * type.
 */
export const createMedicineTypeFields = (
  row: Record<string, unknown>,
  currentTypeKey: string,
  code: string,
) =>
  Object.fromEntries(
    [currentTypeKey, ...ALL_DRUG_TYPE_KEYS.filter((key) => key in row)].map((key) => [key, code]),
  )
