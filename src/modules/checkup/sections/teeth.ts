/** Which teeth are missing, decayed or false, by quadrant. */
import type { FlatKey } from '@/common/flatten'
import { toCodes } from '@/forms/conditions'
import type { FormRecord } from '@/forms/types'
import { clearFieldsWhile, combineHandlers } from '@/forms/way-back'
import type { Checkup } from '../record'

const organ = 'peData.peOrgan'
type OrganKey = `${typeof organ}.${FlatKey<Checkup['peData']['peOrgan']>}`

export const TEETH_KEY = `${organ}.toothType` satisfies OrganKey
const NORMAL = '1'

/** Teeth count from the middle of the mouth. */
const quadrants = [
  { name: '左上', place: 'LeftTop', all: '87654321' },
  { name: '右上', place: 'RightTop', all: '12345678' },
  { name: '左下', place: 'LeftBottom', all: '87654321' },
  { name: '右下', place: 'RightBottom', all: '12345678' },
] as const

const row = (code: string, name: string, kind: 'Lack' | 'Caries' | 'False') => ({
  code,
  name,
  quadrants: quadrants.map(({ place, ...quadrant }) => ({
    ...quadrant,
    key: `${organ}.tooth${kind}${place}` satisfies OrganKey,
  })),
})

export const toothRows = [
  row('2', '缺齿', 'Lack'),
  row('3', '龋齿', 'Caries'),
  row('4', '义齿(假牙)', 'False'),
]

export const normalizeToothSelection = (chosen: readonly string[]): string[] =>
  chosen.includes(NORMAL) ? [NORMAL] : [...chosen]

/** What was written about teeth goes when their row is closed. */
export const clearClosedToothRows = combineHandlers(
  toothRows.map(({ code, quadrants }) =>
    clearFieldsWhile({ not: { key: TEETH_KEY, has: code } }, ...quadrants.map(({ key }) => key)),
  ),
)

/** Normal teeth and the findings exclude each other. Where a stored record has both, "normal" can be taken back. */
export function canSelectTooth(code: string, record: FormRecord): boolean {
  const chosen = toCodes(record[TEETH_KEY])
  const isNormal = chosen.includes(NORMAL)
  return code === NORMAL ? isNormal || !chosen.length : !isNormal
}

/** What is wrong with the numbers of a quadrant. */
export function checkToothData(numbers: string): string[] {
  return [
    ...(/[^1-8]/.test(numbers) ? ['齿列填写超出范围：1-8'] : []),
    ...(new Set(numbers).size < numbers.length ? ['齿列填写有重复项，请规范填写'] : []),
  ]
}
