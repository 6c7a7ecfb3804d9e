/** The field and the validation rules for blood pressure, which all forms share. */
import { numberWithin, required, type ValidationRules } from '@/forms/checks'
import type { PairField } from '@/forms/types'

type PressureKeys<K extends string> = readonly [systolic: K, diastolic: K]

export const createBloodPressureField = <K extends string>(
  keys: PressureKeys<K>,
  otherProperties: Partial<PairField<K>> = {},
): PairField<K> => ({
  kind: 'pair',
  label: '血压(mmHg)',
  keys,
  placeholders: ['收缩压', '舒张压'],
  whole: true,
  nature: 'measured',
  ...otherProperties,
})

type PressureMaximums = readonly [systolic: number, diastolic: number]

const DEFAULT_PRESSURE_MAXIMUMS: PressureMaximums = [220, 160]

/** For forms that only record the blood pressure, so that the values of an emergency can be saved, too. */
export const WIDE_PRESSURE_MAXIMUMS: PressureMaximums = [300, 200]

const systolicRule = (maximum: number) => numberWithin(50, maximum, `收缩压要在50-${maximum}`)
const diastolicRule = (maximum: number) => numberWithin(40, maximum, `舒张压要在40-${maximum}`)

/** For forms in which the blood pressure may be missing. */
export const optionalPressureRules = (
  [systolicKey, diastolicKey]: PressureKeys<string>,
  maximums = DEFAULT_PRESSURE_MAXIMUMS,
): ValidationRules => ({
  [systolicKey]: systolicRule(maximums[0]),
  [diastolicKey]: diastolicRule(maximums[1]),
})

export const requiredPressureRules = (
  [systolicKey, diastolicKey]: PressureKeys<string>,
  maximums = DEFAULT_PRESSURE_MAXIMUMS,
): ValidationRules => ({
  [systolicKey]: [required('收缩压不能为空'), systolicRule(maximums[0])],
  [diastolicKey]: [required('舒张压不能为空'), diastolicRule(maximums[1])],
})
