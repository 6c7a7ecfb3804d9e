/** The elderly questionnaire on the constitutions of traditional medicine: 33 questions with five answers each. */
export interface QuestionCell {
  /** 1 is the question, 2 to 6 are the answers; an answer scores its id less one. */
  id: number
  /** The field of the record that takes the answer's text. */
  type: string
  /** The field that takes the score. */
  flag?: string
  title: string
  subtitle: string
  desc?: string
  width: string
}

export const headerList = [
  { id: 1, title: '请根据近一年的体检和感觉，', subtitle: '回答以下问题', width: '30%' },
  { id: 2, title: '没有', subtitle: '(根本不/从来没有)', width: '18%' },
  { id: 3, title: '很少', subtitle: '(有一点/偶尔)', width: '14%' },
  { id: 4, title: '有时', subtitle: '(有些/少数时间)', width: '14%' },
  { id: 5, title: '经常', subtitle: '(相当/多数时间)', width: '14%' },
  { id: 6, title: '总是', subtitle: '(非常/每天)', width: '14%' },
]

type Question = [field: string, text: string, ranges?: [string, string, string, string, string]]

const QUESTIONS: Question[] = [
  ['energy', '您精力充沛吗？（指精神头足，乐于做事）'],
  ['fatigue', '您容易疲乏吗？（指体力如何，是否稍微活动一下或做一点家务劳动就感到累）'],
  ['shortness', '您容易气短，呼吸短促，接不上气吗？'],
  ['weak', '您说话声音低弱无力吗？（指说话没有力气）'],
  ['unhappy', '您感到闷闷不乐、情绪低沉吗？（指心情不愉快，情绪低落）'],
  ['tension', '您容易精神紧张、焦虑不安吗？（指遇事是否心情紧张）'],
  ['animation', '您因为生活状态改变而感到孤独、失落吗？'],
  ['easyScare', '您容易感到害怕或受到惊吓吗？'],
  [
    'weight',
    '您感到身体超重不轻松吗？（感觉身体沉重，按体质指数回答）',
    ['BMI<24', '24≤BMI<25', '25≤BMI<26', '26≤BMI<28', 'BMI≥28'],
  ],
  ['eyes', '您眼睛干涩吗？'],
  ['motion', '您手脚发凉吗？（不包含因周围温度低或穿得少导致的手脚发冷）'],
  ['waist', '您胃脘部、背部或腰膝部怕冷吗？（指上腹部、背部、腰部或膝关节等，有一处或多处怕冷）'],
  ['frigid', '您比一般人耐受不了寒冷吗？（指比别人更怕冬天，或夏天的冷空调、电扇等）'],
  [
    'colds',
    '您容易患感冒吗？（指每年感冒的次数）',
    ['一年少于2次', '一年2-4次', '一年5-6次', '一年8次以上', '几乎每月都感冒'],
  ],
  ['rhinobyon', '您没有感冒时也会鼻塞、流鼻涕吗？'],
  ['snore', '您有口黏口腻，或睡眠打鼾吗？'],
  [
    'drugallergy',
    '您容易过敏吗？（对药物、食物、气味、花粉，或在季节交替、气候变化时）',
    ['从来没有', '一年1-2次', '一年3-4次', '一年5-6次', '每次接触都过敏'],
  ],
  ['urticaria', '您的皮肤容易起荨麻疹吗？（包括风团、风疹块、风疙瘩）'],
  ['bruising', '您的皮肤在不知不觉中会出现青紫瘀斑、皮下出血吗？（指没有外伤时皮肤青一块紫一块）'],
  ['grasp', '您的皮肤一抓就红，并出现抓痕吗？（指被指甲或钝物划过后皮肤的反应）'],
  ['orald', '您皮肤或口唇干吗？'],
  ['numbness', '您有肢体麻木或固定部位疼痛的感觉吗？'],
  ['hairoil', '您面部或鼻部有油腻感或者油亮发光吗？'],
  ['complexion', '您面色或眼眶晦暗，或出现褐色斑块、斑点吗？'],
  ['eczema', '您有皮肤湿疹、疮疖吗？'],
  ['oraldry', '您感到口干咽燥、总想喝水吗？'],
  ['bitter', '您感到口苦或嘴里有异味吗？（指口苦或口臭）'],
  [
    'abdomen',
    '您腹部肥大吗？（指腹部脂肪肥厚，按腹围回答）',
    [
      '<80cm（2.4尺以下）',
      '80-85cm（2.4-2.55尺）',
      '86-90cm（2.56-2.7尺）',
      '91-105cm（2.71-3.15尺）',
      '>105cm（3.15尺以上）',
    ],
  ],
  ['cool', '您吃（喝）凉的东西会感到不舒服，或者怕吃（喝）凉的东西吗？'],
  ['excrement', '您有大便黏滞不爽、解不尽的感觉吗？（大便容易粘在马桶或便坑壁上）'],
  ['drystool', '您容易大便干燥吗？'],
  ['fur', '您舌苔厚腻或有舌苔厚厚的感觉吗？（自己感觉不清楚时，由医生观察后填写）'],
  ['vein', '您舌下静脉瘀紫或增粗吗？（由医生观察后填写）'],
]

/** One row a question, its cells in the order of the header's. */
export const questionList: QuestionCell[][] = QUESTIONS.map(([field, text, ranges], i) =>
  headerList.map((head) => {
    const type = `${field}Result`
    if (head.id === 1) return { ...head, type, title: `(${i + 1})${text}` }
    const range = ranges?.[head.id - 2]
    return { ...head, type, flag: `${field}Score`, ...(range && { title: range, desc: range }) }
  }),
)
