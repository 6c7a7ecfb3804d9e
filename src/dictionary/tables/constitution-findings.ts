/** A part of the examination in traditional Chinese medicine, such as the tongue. */
export interface ExaminationAspect {
  label: string
  /** The typical finding for each constitution. */
  titleml: { label: string; diagnosis: string }[]
}

type FindingsRow = [constitution: string, ...aspects: [string, string, string, string, string, string]]

const FINDINGS_BY_CONSTITUTION: FindingsRow[] = [
  // Columns: constitution, appearance, tongue, tongue coating, voice and smell, complaints, pulse
  ['平和质', '面色红润有光泽', '舌色淡红', '苔薄白', '语声平和', '二便正常', '脉和缓有力'],
  ['气虚质', '面色萎黄，神疲', '舌淡红，有齿痕', '苔薄白', '语声低弱', '排便无力', '脉虚弱'],
  ['阳虚质', '面色苍白', '舌淡胖嫩', '苔白滑', '语声低微', '大便稀溏，小便清长', '脉沉迟'],
  ['痰湿质', '体胖，面部油多', '舌体胖大', '苔白腻', '语声重浊', '大便黏滞', '脉滑'],
  ['阴虚质', '体瘦，两颧潮红', '舌红少津', '苔少', '声音干哑', '大便干燥，小便短少', '脉细数'],
  ['湿热质', '面垢油光，易生痤疮', '舌质偏红', '苔黄腻', '口气较重', '大便黏滞，小便短黄', '脉滑数'],
  ['血瘀质', '面色晦暗，易有色斑', '舌紫暗，有瘀点', '苔薄白', '语声如常', '大便色暗', '脉细涩'],
  ['气郁质', '神情抑郁', '舌淡红', '苔薄白', '时常叹息', '大便不畅', '脉弦'],
  ['特禀质', '皮肤易起风团', '舌淡红', '苔薄白', '鼻塞，易打喷嚏', '接触过敏原后腹泻', '脉浮'],
]

function createExaminationAspect(label: string, column: 1 | 2 | 3 | 4 | 5 | 6): ExaminationAspect {
  return {
    label,
    titleml: FINDINGS_BY_CONSTITUTION.map((row) => ({ label: row[0], diagnosis: row[column] })),
  }
}

/** Typical findings for each constitution, by the key of the field that they fill. */
export const tcmConsultation = {
  visit: createExaminationAspect('望', 1),
  tongue: createExaminationAspect('舌', 2),
  coatedTongue: createExaminationAspect('苔', 3),
  smell: createExaminationAspect('闻', 4),
  asking: createExaminationAspect('问', 5),
  pulseTaking: createExaminationAspect('切', 6),
}
