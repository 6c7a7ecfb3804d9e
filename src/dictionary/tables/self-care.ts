/**
 * One of five activities in the self-care assessment of elderly residents. The doctor selects a level for each activity,
 * and the scores of the levels are added up.
 */
export interface SelfCareActivity {
  value: string
  title: string
  /** Heading above the scores. */
  rate: string
}

export interface SelfCareLevel {
  value: string
  title: string
  rate: number
  checked: boolean
}

export type SelfCareRow = [SelfCareActivity, ...SelfCareLevel[]]

/** Levels range from independent to dependent. The first one is selected by default. */
function createSelfCareRow(
  key: string,
  activity: string,
  ...levels: [title: string, rate: number][]
): SelfCareRow {
  return [
    { value: key, title: activity, rate: '评分' },
    ...levels.map(([title, rate], i) => ({ value: `${key}_${i + 1}`, title, rate, checked: i === 0 })),
  ]
}

export const oldMenZwGolf: SelfCareRow[] = [
  createSelfCareRow(
    'jc',
    '（1）进餐：使用餐具将饭菜送入口、咀嚼、吞咽等活动',
    ['独立完成', 0],
    ['—', 0],
    ['需要协助，如切碎、搅拌食物等', 3],
    ['完全需要帮助', 5],
  ),
  createSelfCareRow(
    'sx',
    '（2）梳洗：梳头、洗脸、刷牙、剃须洗澡等活动',
    ['独立完成', 0],
    ['能独立地洗头、梳头、洗脸、刷牙、剃须等；洗澡需要协助', 1],
    ['在协助下和适当的时间内，能完成部分梳洗活动', 3],
    ['完全需要帮助', 7],
  ),
  createSelfCareRow(
    'cy',
    '（3）穿衣：穿衣裤、袜子、鞋子等活动',
    ['独立完成', 0],
    ['—', 0],
    ['需要协助，在适当的时间内完成部分穿衣', 3],
    ['完全需要帮助', 5],
  ),
  createSelfCareRow(
    'rc',
    '（4）如厕：小便、大便等活动及自控',
    ['不需协助，可自控', 0],
    ['偶尔失禁，但基本上能如厕或使用便具', 1],
    ['经常失禁，在很多提示和协助下尚能如厕或使用便具', 5],
    ['完全失禁，完全需要帮助', 10],
  ),
  createSelfCareRow(
    'hd',
    '（5）活动：站立、室内行走、上下楼梯、户外活动',
    ['独立完成所有活动', 0],
    ['借助较小的外力或辅助装置能完成站立、行走、上下楼梯等', 1],
    ['借助较大的外力才能完成站立、行走，不能上下楼梯', 5],
    ['卧床不起，活动完全需要帮助', 10],
  ),
]
