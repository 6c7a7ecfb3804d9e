/** How household members are related to the head of the household, in the order in which the options are shown. */
import { createOptions, type OptionItem } from '../options/option'

export interface RelationGroup extends OptionItem {
  children: OptionItem[]
}

const createRelationGroup = (
  name: `${string} ${string}`,
  ...children: `${string} ${string}`[]
): RelationGroup => ({
  ...createOptions(name)[0]!,
  children: createOptions(...children),
})

// biome-ignore format: a table reads best with a line for each group
export const relationshipList: readonly RelationGroup[] = [
  createRelationGroup('50 父母', '54 婆婆', '55 岳父', '57 继父或养父', '53 公公', '52 母亲', '59 其他父母关系', '58 继母或养母', '51 父亲', '56 岳母'),
  createRelationGroup('70 兄弟姐妹', '77 妹', '74 弟媳', '72 嫂', '71 兄', '76 姐夫', '75 姐', '73 弟', '79 其他兄弟姐妹', '78 妹夫'),
  createRelationGroup('40 孙子、孙女或外孙子、外孙女', '41 孙子', '42 孙女', '49 其他孙子、孙女或外孙子、外孙女', '43 外孙子', '46 孙女婿或外孙女婿', '44 外孙女', '48 曾孙女或外曾孙女', '45 孙媳妇或外孙媳妇', '47 曾孙子或外曾孙子'),
  createRelationGroup('60 祖父母或外祖父母', '62 祖母', '65 配偶的祖父母或外祖父母', '61 祖父', '67 曾祖母', '69 其他祖父母或外祖父母关系', '64 外祖母', '63 外祖父', '66 曾祖父', '68 配偶的曾祖父母或外曾祖父母'),
  createRelationGroup('20 子', '21 独生子', '29 其他儿子', '25 四子', '24 三子', '27 养子或继子', '28 女婿', '22 长子', '26 五子', '23 次子'),
  createRelationGroup('80 其他', '85 舅父', '84 婶母', '99 非亲属', '91 堂兄弟、堂姐妹', '92 表兄弟、表姐妹', '89 姑父', '82 伯母', '90 姑母', '95 外甥', '81 伯父', '94 侄女', '83 叔父', '97 其他亲属', '93 侄子', '96 外甥女', '87 姨父', '88 姨母', '86 舅母'),
  createRelationGroup('30 女', '34 三女', '38 儿媳', '35 四女', '33 次女', '39 其他女儿', '36 五女', '32 长女', '37 养女或继女', '31 独生女'),
  createRelationGroup('10 配偶', '11 夫', '12 妻'),
  createRelationGroup('02 户主'),
]

const relationNamesByCode = new Map(
  relationshipList
    .flatMap(({ children, ...group }) => [group, ...children])
    .map(({ value, text }) => [value, text]),
)

/** Returns an empty text for an unknown code. */
export const getRelationName = (code: unknown): string => relationNamesByCode.get(String(code ?? '')) ?? ''
