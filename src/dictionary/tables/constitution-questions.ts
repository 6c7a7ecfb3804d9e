/** A question or one of its five answers, in the questionnaire about an elderly resident's constitution. */
export interface ConstitutionTableCell {
  /** 1 for the question, 2 to 6 for its answers. The score of an answer is its `id` minus 1. */
  id: number
  /** Key under which the record stores the answer's text. */
  type: string
  /** Key under which the record stores the answer's score. */
  flag?: string
  title: string
  subtitle: string
  desc?: string
  width: string
}

export const headerList = [
  { id: 1, title: '请根据近一年的体验和感觉，', subtitle: '回答以下问题', width: '30%' },
  { id: 2, title: '没有', subtitle: '(根本不/从来没有)', width: '18%' },
  { id: 3, title: '很少', subtitle: '(有一点/偶尔)', width: '14%' },
  { id: 4, title: '有时', subtitle: '(有些/少数时间)', width: '14%' },
  { id: 5, title: '经常', subtitle: '(相当/多数时间)', width: '14%' },
  { id: 6, title: '总是', subtitle: '(非常/每天)', width: '14%' },
]

/** `answers` replace the answers in `headerList`. */
type ConstitutionQuestion = [field: string, text: string, answers?: [string, string, string, string, string]]

/** Doctors read the questions to elderly residents, so the words must be simple. */
const CONSTITUTION_QUESTIONS: ConstitutionQuestion[] = [
  ['energy', '您精神好吗？做事有劲头吗？'],
  ['fatigue', '您容易累吗？（稍微活动一下，或做一点家务，就觉得累）'],
  ['shortness', '您容易气短、喘不上气吗？'],
  ['weak', '您说话声音小、没有力气吗？'],
  ['unhappy', '您心里闷闷不乐、高兴不起来吗？'],
  ['tension', '您遇到事情容易紧张、着急、不安吗？'],
  ['animation', '生活上有了变化（如退休、孩子离家），您会觉得孤单、心里空落落的吗？'],
  ['easyScare', '您容易害怕、容易受惊吓吗？'],
  [
    'weight',
    '您觉得身子沉、不轻快吗？（按体质指数 BMI 回答）',
    ['BMI<24', '24≤BMI<25', '25≤BMI<26', '26≤BMI<28', 'BMI≥28'],
  ],
  ['eyes', '您的眼睛发干、发涩吗？'],
  ['motion', '您的手脚发凉吗？（天冷或穿得少时发凉不算）'],
  ['waist', '您的上腹部（胃口处）、后背、腰或膝盖怕冷吗？（有一处怕冷就算）'],
  ['frigid', '您比别人更怕冷吗？（更怕过冬，或更怕空调、电扇的凉风）'],
  [
    'colds',
    '您容易感冒吗？（按一年感冒的次数回答）',
    ['一年少于2次', '一年2-4次', '一年5-6次', '一年8次以上', '几乎每月都感冒'],
  ],
  ['rhinobyon', '没有感冒的时候，您也会鼻子不通、流鼻涕吗？'],
  ['snore', '您嘴里发黏、发腻，或者睡觉打呼噜吗？'],
  [
    'drugallergy',
    '您容易过敏吗？（对药、食物、气味、花粉过敏，或者换季、变天时过敏）',
    ['从来没有', '一年1-2次', '一年3-4次', '一年5-6次', '每次接触都过敏'],
  ],
  ['urticaria', '您的皮肤容易起荨麻疹吗？（一片片鼓起来、发痒的疙瘩）'],
  ['bruising', '没有磕着碰着，您的皮肤也会青一块、紫一块吗？'],
  ['grasp', '您的皮肤一抓就发红、留下抓痕吗？'],
  ['orald', '您的皮肤或嘴唇发干吗？'],
  ['numbness', '您的手脚发麻，或者身上有个地方总是疼吗？'],
  ['hairoil', '您的脸上或鼻子上油腻、发亮吗？'],
  ['complexion', '您的脸色或眼圈发暗，或者脸上长褐色的斑吗？'],
  ['eczema', '您的皮肤长湿疹或疖子吗？'],
  ['oraldry', '您口干、嗓子干，总想喝水吗？'],
  ['bitter', '您嘴里发苦，或者嘴里有异味吗？'],
  [
    'abdomen',
    '您的肚子大吗？（按腹围回答）',
    [
      '<80cm（2.4尺以下）',
      '80-85cm（2.4-2.55尺）',
      '86-90cm（2.56-2.7尺）',
      '91-105cm（2.71-3.15尺）',
      '>105cm（3.15尺以上）',
    ],
  ],
  ['cool', '吃了或喝了凉的东西，您会不舒服吗？或者怕吃凉的吗？'],
  ['excrement', '您的大便发黏、总觉得解不干净吗？（容易粘在便池上）'],
  ['drystool', '您的大便容易干吗？'],
  ['fur', '您的舌苔厚、发腻吗？（由医生看过舌头后回答）'],
  ['vein', '您舌头下面的青筋发紫、变粗吗？（由医生看过舌头下面后回答）'],
]

/** A row for each question, with its cells in the order of `headerList`. */
export const questionList: ConstitutionTableCell[][] = CONSTITUTION_QUESTIONS.map(
  ([field, text, answers], i) =>
    headerList.map((column) => {
      const answerTextKey = `${field}Result`
      if (column.id === 1) return { ...column, type: answerTextKey, title: `(${i + 1})${text}` }
      const answerText = answers?.[column.id - 2]
      return {
        ...column,
        type: answerTextKey,
        flag: `${field}Score`,
        ...(answerText && { title: answerText, desc: answerText }),
      }
    }),
)
