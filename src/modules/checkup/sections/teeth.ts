/** Missing, decayed and false teeth, by quadrant. */
import type { FlatKey } from '@/common/flatten'
import { toCodes } from '@/forms/conditions'
import type { FormRecord } from '@/forms/types'
import { clearFieldsWhile, combineHandlers } from '@/forms/undo'
import type { Checkup } from '../record'

const organKey = 'peData.peOrgan'
type OrganFieldKey = `${typeof organKey}.${FlatKey<Checkup['peData']['peOrgan']>}`

export const TOOTH_FINDINGS_KEY = `${organKey}.toothType` satisfies OrganFieldKey
const NORMAL_TEETH_CODE = '1'

/** Teeth are numbered from the middle of the mouth. */
const quadrants = [
  { name: '左上', place: 'LeftTop', all: '87654321' },
  { name: '右上', place: 'RightTop', all: '12345678' },
  { name: '左下', place: 'LeftBottom', all: '87654321' },
  { name: '右下', place: 'RightBottom', all: '12345678' },
] as const

const createToothFinding = (code: string, name: string, kind: 'Lack' | 'Caries' | 'False') => ({
  code,
  name,
  quadrants: quadrants.map(({ place, ...quadrant }) => ({
    ...quadrant,
    key: `${organKey}.tooth${kind}${place}` satisfies OrganFieldKey,
  })),
})

/** The findings that are recorded with tooth numbers. */
export const toothFindings = [
  createToothFinding('2', '缺齿', 'Lack'),
  createToothFinding('3', '龋齿', 'Caries'),
  createToothFinding('4', '义齿(假牙)', 'False'),
]

/** Selecting "normal" deselects all other findings. */
export const normalizeToothSelection = (codes: readonly string[]): string[] =>
  codes.includes(NORMAL_TEETH_CODE) ? [NORMAL_TEETH_CODE] : [...codes]

/** Clears the tooth numbers of a finding when it is deselected. */
export const clearDeselectedTeeth = combineHandlers(
  toothFindings.map(({ code, quadrants }) =>
    clearFieldsWhile({ not: { key: TOOTH_FINDINGS_KEY, has: code } }, ...quadrants.map(({ key }) => key)),
  ),
)

/** "Normal" and the other findings exclude each other. If a stored record has both, "normal" can still be deselected. */
export function canSelectToothFinding(code: string, record: FormRecord): boolean {
  const selectedCodes = toCodes(record[TOOTH_FINDINGS_KEY])
  const isNormalSelected = selectedCodes.includes(NORMAL_TEETH_CODE)
  return code === NORMAL_TEETH_CODE ? isNormalSelected || !selectedCodes.length : !isNormalSelected
}

/** Returns what is wrong with the tooth numbers of a quadrant. */
export function checkToothData(numbers: string): string[] {
  return [
    ...(/[^1-8]/.test(numbers) ? ['齿列填写超出范围：1-8'] : []),
    ...(new Set(numbers).size < numbers.length ? ['齿列填写有重复项，请规范填写'] : []),
  ]
}
