/** The form definition of a household's first tab: address, income, housing and the like. */
import { createDictionaryOptionsGetter, getGridName, getGridOptions } from '@/dictionary/dictionary-options'
import { createOptions } from '@/dictionary/options/option'
import type { Form, FormDefinition } from '@/forms/types'
import { platform } from '@/platform'

/** Returns the grid of the logged-in doctor. The name is empty if the device's list of grids lacks it. */
export function getAccountGrid(): { divisionId: string; divisionName: string } {
  // A device without a stored grid gives an empty string here, not the text "undefined".
  const divisionId = String(platform.storage.get('divisionId') ?? '')
  return { divisionId, divisionName: getGridName(divisionId) }
}

/**
 * Each option is written as its code, a space and its label, so 2 监测户 stands for the code 2.
 */
const povertyTypeOptions = createDictionaryOptionsGetter(
  'poverty_type',
  createOptions('1 贫困户', '2 监测户', '3 普通户'),
)

/**
 * Wraps fixed options in the function form that a field's `options` accepts. The list is built
 * once, when the form is created, and each call returns that same array, so callers must not
 * modify it. The form's values have no influence on it. The template type rejects an item without
 * a space between code and label.
 */
const createFixedOptionSource = (...items: `${string} ${string}`[]) => {
  const options = createOptions(...items)
  return (_form: Form) => options
}

/**
 * The position of a name is its tab index. The routes to this page pass 0 for the first name and 2
 * for the third, so reordering the names would make those routes open the wrong tab.
 */
export const TAB_NAMES: readonly [string, string, string] = ['基本信息', '家庭成员', '家庭签约']

/**
 * Builds the card for the first tab only. An empty `accountGridName` leaves the placeholder at
 * 请选择所属网格, while a name is appended in brackets. The codes in the option lists are data and must
 * not be renumbered: some lists start at 0, others at 1, and 其他 has the code 9 after a gap.
 * `divisionId` is the only field with a `nameKey`, so the grid's name in `divisionName` belongs to
 * the chosen id.
 */
export const createHouseholdForm = (accountGridName: string): FormDefinition => ({
  cards: [
    {
      title: '基本信息',
      tab: TAB_NAMES[0],
      fields: [
        { kind: 'slot', label: '户主姓名', name: 'head', key: 'headResidentName' },
        { kind: 'text', label: '身份证号', key: 'headCertNum' },
        { kind: 'text', label: '家庭电话', key: 'familyPhone' },
        { kind: 'text', label: '家庭总人口', key: 'familyMemNumber' },
        { kind: 'text', label: '现住人口数', key: 'currentPopulation' },
        { kind: 'text', label: '居住面积（㎡）', key: 'housingArea' },
        { kind: 'text', label: '家庭住址', key: 'detailAddr' },
        { kind: 'text', label: '家庭地址门牌号', key: 'famAddrNo' },
        {
          kind: 'select',
          label: '所属网格',
          key: 'divisionId',
          nameKey: 'divisionName',
          options: getGridOptions,
          searchable: true,
          placeholder: `请选择所属网格${accountGridName && `（当前账号：${accountGridName}）`}`,
          marked: true,
        },
        {
          kind: 'choice',
          label: '家庭经济状况',
          key: 'financialSituation',
          options: createFixedOptionSource('0 好', '1 良好', '2 差'),
        },
        { kind: 'choice', label: '贫困类型', key: 'povertyType', options: povertyTypeOptions },
        {
          kind: 'select',
          label: '年人均收入（元）',
          key: 'perMonthIncome',
          options: createFixedOptionSource(
            '1 1000元及以下',
            '2 1000～1999元',
            '3 2000～3999元',
            '4 4000～7999元',
            '5 8000元及以上',
          ),
        },
        {
          kind: 'choice',
          label: '上网方式',
          key: 'internetConnection',
          options: createFixedOptionSource('0 有网线', '1 无线网', '2 网吧'),
        },
        {
          kind: 'choice',
          label: '住房类型',
          key: 'housingType',
          options: createFixedOptionSource('0 商品房', '1 小区房', '2 农民房'),
        },
        {
          kind: 'select',
          label: '燃料类型',
          key: 'fuelType',
          options: createFixedOptionSource('1 液化气', '2 煤', '3 天然气', '4 沼气', '5 柴火', '9 其他'),
        },
        {
          kind: 'choice',
          label: '厨房排风设施',
          key: 'kitchExhaustEquip',
          options: createFixedOptionSource('1 无', '2 油烟机', '3 换气扇', '4 烟囱'),
        },
        {
          kind: 'select',
          label: '饮水类型',
          key: 'drnkWater',
          options: createFixedOptionSource('1 自来水', '2 井水', '3 过滤水', '4 河湖水', '5 塘水', '9 其他'),
        },
        {
          kind: 'select',
          label: '厕所类别',
          key: 'toiletType',
          options: createFixedOptionSource(
            '1 卫生厕所',
            '2 一格或两格粪池式',
            '3 马桶',
            '4 露天粪坑',
            '5 简易棚厕',
          ),
        },
        { kind: 'choice', label: '禽畜栏', key: 'poultryCorral', options: 'sfBirdList' },
        { kind: 'text', label: '备注信息', key: 'remark', wide: true },
      ],
    },
  ],
})
