import { createOptions } from './option'

/** Options for a resident's personal data. */
export const archiveOptions = {
  /** Whether the resident is the head of the household. */
  sfHuzhuList: createOptions('y 是', 'n 否'),
  /** Whether the resident has signed a contract. */
  sfSignList: createOptions('y 是', 'n 否'),
  /** Household registration. */
  hujiList: createOptions('1 本地户籍常住', '2 本地户籍不常住', '3 外地户籍常住', '4 不详'),
  /** Ethnic group. */
  nationList: createOptions('1 汉族', '2 满族', '3 蒙古族', '4 回族', '5 藏族', '6 维吾尔族'),
  sfSexList: createOptions('1 未知的性别', '2 男', '3 女', '4 未说明的性别'),
  sfMaritalList: createOptions('1 未婚', '2 已婚', '3 丧偶', '4 离婚', '5 未说明的婚姻状况'),
  sfBloodTList: createOptions('1 A型', '2 B型', '3 O型', '4 AB型', '5 不详'),
  /** Rhesus factor. */
  sfRhList: createOptions('1 阴性', '2 阳性', '3 不详'),
  /** Level of education. */
  sfLevelList: createOptions(
    '1 研究生',
    '2 大学本科',
    '3 大学专科和专科学校',
    '4 中等专业学校',
    '5 技工学校',
    '6 高中',
    '7 初中',
    '8 小学',
    '9 文盲或半文盲',
    '10 不详',
  ),
  sfJoblList: createOptions(
    '1 国家机关、党群组织、企业、事业单位负责人',
    '2 专业技术人员',
    '3 办事人员和有关人员',
    '4 商业、服务业人员',
    '5 农、林、牧、渔、水利业生产人员',
    '6 生产、运输设备操作人员及有关人员',
    '7 军人',
    '8 不便分类的其他从业人员',
    '9 无职业',
  ),
  /** Health insurance, or another way to pay for treatment. */
  sfPayWaylList: createOptions(
    '1 城镇职工基本医疗保险',
    '2 城镇居民基本医疗保险',
    '3 新型农村合作医疗',
    '4 贫困救助',
    '5 商业医疗保险',
    '6 全公费',
    '7 全自费',
    '8 其他',
  ),
  /**
   * Population classes, such as the elderly or residents with hypertension. Empty until the server's list is downloaded.
   */
  spopClassList: createOptions(),
}
