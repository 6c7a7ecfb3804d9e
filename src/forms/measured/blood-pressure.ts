/** The blood pressure, typed and checked in the same way wherever a form asks for it. */
import { numberWithin, type Rules, required } from '@/forms/checks'
import type { PairField } from '@/forms/types'

const HIGHEST = 220

type Keys<K extends string> = readonly [systolic: K, diastolic: K]

export const pressureField = <K extends string>(
  keys: Keys<K>,
  others: Partial<PairField<K>> = {},
): PairField<K> => ({
  kind: 'pair',
  label: '血压(mmHg)',
  keys,
  placeholders: ['收缩压', '舒张压'],
  whole: true,
  nature: 'measured',
  ...others,
})

const upper = numberWithin(50, HIGHEST, `收缩压要在50-${HIGHEST}`)
const lower = numberWithin(40, 160, '舒张压要在40-160')

/** For a form that doesn't insist on a measurement. */
export const pressureRanges = ([systolic, diastolic]: Keys<string>): Rules => ({
  [systolic]: upper,
  [diastolic]: lower,
})

export const pressureRules = ([systolic, diastolic]: Keys<string>): Rules => ({
  [systolic]: [required('收缩压不能为空'), upper],
  [diastolic]: [required('舒张压不能为空'), lower],
})
