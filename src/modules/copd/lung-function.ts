/** Converts spirometer tests into values of the form, and assesses the effect of the bronchodilator. */
import { isBlank } from '@/common/values'
import type { CopdLungFunctionRecord } from '@/devices/types'
import type { Form, FormRecord } from '@/forms/types'
import { withUndo } from '@/forms/undo'
import { isSameValue } from '@/records/versions'
import { NEGATIVE_CODE, POSITIVE_CODE } from './options'

type SpirometerValues = Pick<
  CopdLungFunctionRecord,
  'fev1' | 'fvc' | 'fev1Fvc' | 'fev1FvcPercent' | 'fev1Percent' | 'pefPercent'
>

const omitBlankValues = (values: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isBlank(value)))

/** Returns FEV1/FVC in percent. Some devices send an impossible percentage, which is ignored. */
function getFev1Ratio({ fev1Fvc, fev1FvcPercent }: SpirometerValues): number | null {
  if (fev1Fvc !== null) return Math.round(100 * fev1Fvc)
  return fev1FvcPercent !== null && fev1FvcPercent <= 100 ? fev1FvcPercent : null
}

const TEST_KEYS_BEFORE_BRONCHODILATOR = ['fev1', 'fvc1', 'fev1Fvc', 'fev1Yjz', 'pefYjz']
const TEST_KEYS_AFTER_BRONCHODILATOR = ['szhFev1', 'szhFev1Fvc', 'szhFev1Yjz']

/** Whole numbers avoid rounding errors: 1.2 must be exactly 0.2 more than 1.0. */
const toMicrolitres = (litres: unknown) => Math.round(Number(litres) * 1_000_000)

const MIN_FEV1_INCREASE_MICROLITRES = toMicrolitres(0.2)
const MIN_FEV1_INCREASE_PERCENT = 12

/**
 * Assesses whether the bronchodilator widens the airways: FEV1 must rise by at least 0.2 L and 12 %. Returns undefined
 * if a value is missing.
 */
export function assessBronchodilation({ fev1, szhFev1 }: FormRecord): string | undefined {
  const [volumeBefore, volumeAfter] = [toMicrolitres(fev1), toMicrolitres(szhFev1)]
  if (!volumeBefore || !volumeAfter) return undefined
  const increase = volumeAfter - volumeBefore
  return increase >= MIN_FEV1_INCREASE_MICROLITRES &&
    increase * 100 >= volumeBefore * MIN_FEV1_INCREASE_PERCENT
    ? POSITIVE_CODE
    : NEGATIVE_CODE
}

const FEV1_KEYS = ['fev1', 'szhFev1']

/** Returns false if one value is from today, and the other from an earlier visit. */
const hasComparableFev1Values = ({ origins }: Form) => origins.fev1?.day === origins.szhFev1?.day

/**
 * Updates the result of the bronchodilation test when FEV1 changes. Clears a result that can't be calculated any more. If
 * the doctor selected the result, only a new test replaces it.
 */
export const updateBronchodilationResult = withUndo(['zqgjg'], FEV1_KEYS, (form, _value, before) => {
  const [newResult, formerResult] = hasComparableFev1Values(form)
    ? [form.record, before ?? {}].map(assessBronchodilation)
    : []
  const isFev1Unchanged = before && FEV1_KEYS.every((key) => isSameValue(before[key], form.record[key]))
  const { zqgjg } = form.record
  const wasSelectedByDoctor = !isBlank(zqgjg) && !form.origins.zqgjg && zqgjg !== formerResult
  const isNewTest = !before
  if (newResult && (isNewTest || !wasSelectedByDoctor))
    form.fill({ zqgjg: newResult }, { zqgjg: { text: '' } })
  else if (isFev1Unchanged) return
  else if (!wasSelectedByDoctor) form.fill({ zqgjg: '' })
})

/** An origin with a day means that the value was copied from an earlier visit. */
const isFromThisVisit = (form: Form, key: string) =>
  !isBlank(form.record[key]) && form.origins[key]?.day === undefined

export const hasTestBeforeBronchodilator = (form: Form) =>
  TEST_KEYS_BEFORE_BRONCHODILATOR.some((key) => isFromThisVisit(form, key))

export const hasLungTestValues = (record: SpirometerValues) =>
  [record.fev1, record.fvc, getFev1Ratio(record), record.fev1Percent, record.pefPercent].some(
    (value) => value !== null,
  )

/** Returns all values of a test. Missing ones are empty, so that they overwrite those of an earlier test. */
export function toLungFunctionValues(
  form: Form,
  record: SpirometerValues,
  isAfterBronchodilator: boolean,
): FormRecord {
  const { fev1, fvc, fev1Percent, pefPercent } = record
  const fev1Ratio = getFev1Ratio(record)
  const keys = isAfterBronchodilator ? TEST_KEYS_AFTER_BRONCHODILATOR : TEST_KEYS_BEFORE_BRONCHODILATOR
  const values = isAfterBronchodilator
    ? [fev1, fev1Ratio, fev1Percent]
    : [fev1, fvc, fev1Ratio, fev1Percent, pefPercent]
  const outdatedKeys = isAfterBronchodilator
    ? []
    : TEST_KEYS_AFTER_BRONCHODILATOR.filter((key) => !isFromThisVisit(form, key))
  return Object.fromEntries([
    ...outdatedKeys.map((key) => [key, '']),
    // Clears the former result, because the new test may not give one.
    ...(assessBronchodilation(form.record) ? [['zqgjg', '']] : []),
    ...keys.map((key, position) => [key, values[position] ?? '']),
  ])
}

/** Returns the vital signs that the spirometer's panel shows beside the test. */
export function toVitalSigns({
  respiratoryFrequency,
  spO2,
  heartRate,
  temperature,
}: CopdLungFunctionRecord): FormRecord {
  return omitBlankValues({
    respiratoryFrequency,
    spText: spO2,
    heartRateText: heartRate,
    temperatureText: temperature,
  })
}
