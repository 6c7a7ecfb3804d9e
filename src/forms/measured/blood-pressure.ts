/** The blood pressure, typed and checked in the same way wherever a form asks for it. */
import { numberWithin, required, type ValidationRules } from '@/forms/checks'
import type { PairField } from '@/forms/types'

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

type Highest = readonly [systolic: number, diastolic: number]

const USUAL: Highest = [220, 160]

/** Where the pressure is only noted, also one that needs help at once can be stored. */
export const WIDE_PRESSURE_LIMITS: Highest = [300, 200]

const upper = (highest: number) => numberWithin(50, highest, `收缩压要在50-${highest}`)
const lower = (highest: number) => numberWithin(40, highest, `舒张压要在40-${highest}`)

/** For a form that doesn't insist on a measurement. */
export const optionalPressureRules = (
  [systolic, diastolic]: Keys<string>,
  highest = USUAL,
): ValidationRules => ({
  [systolic]: upper(highest[0]),
  [diastolic]: lower(highest[1]),
})

export const pressureRules = ([systolic, diastolic]: Keys<string>, highest = USUAL): ValidationRules => ({
  [systolic]: [required('收缩压不能为空'), upper(highest[0])],
  [diastolic]: [required('舒张压不能为空'), lower(highest[1])],
})
