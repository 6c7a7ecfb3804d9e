/** Converts spirometer tests into values of the form, and assesses the effect of the bronchodilator. */
import { isBlank } from '@/common/values'
import type { CopdLungFunctionRecord } from '@/devices/types'
import type { Form, FormRecord } from '@/forms/types'
import { withUndo } from '@/forms/way-back'
import { isSameValue } from '@/records/versions'
import { NEGATIVE_CODE, POSITIVE_CODE } from './options'

type SpirometerValues = Pick<
  CopdLungFunctionRecord,
  'fev1' | 'fvc' | 'fev1Fvc' | 'fev1FvcPercent' | 'fev1Percent' | 'pefPercent'
>

const omitBlankValues = (values: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isBlank(value)))

/** Returns FEV1/FVC in whole percent. Some devices send an impossible percentage, which is ignored. */
function getFev1Ratio({ fev1Fvc, fev1FvcPercent }: SpirometerValues): number | null {
  if (fev1Fvc !== null) return Math.round(100 * fev1Fvc)
  return fev1FvcPercent !== null && fev1FvcPercent <= 100 ? fev1FvcPercent : null
}

const KEYS_BEFORE_DRUG = ['fev1', 'fvc1', 'fev1Fvc', 'fev1Yjz', 'pefYjz']
const KEYS_AFTER_DRUG = ['szhFev1', 'szhFev1Fvc', 'szhFev1Yjz']

/** Whole numbers avoid rounding errors: 1.2 must be exactly 0.2 more than 1.0. */
const toMicrolitres = (litres: unknown) => Math.round(Number(litres) * 1_000_000)

const MIN_INCREASE = toMicrolitres(0.2)
const MIN_INCREASE_PERCENT = 12

/** Returns whether the drug widens the airways: FEV1 must rise by 0.2 L and by 12 %. Undefined without both values. */
export function assessBronchodilation({ fev1, szhFev1 }: FormRecord): string | undefined {
  const [before, after] = [toMicrolitres(fev1), toMicrolitres(szhFev1)]
  if (!before || !after) return undefined
  const increase = after - before
  return increase >= MIN_INCREASE && increase * 100 >= before * MIN_INCREASE_PERCENT
    ? POSITIVE_CODE
    : NEGATIVE_CODE
}

const FEV1_KEYS = ['fev1', 'szhFev1']

/** A value from today isn't compared with one from an earlier visit. */
const hasComparableValues = ({ origins }: Form) => origins.fev1?.day === origins.szhFev1?.day

/** Updates the result when a value changes. While a value is missing, the doctor can select the result. */
export const updateBronchodilationResult = withUndo(['zqgjg'], FEV1_KEYS, (form, _value, before) => {
  const [zqgjg, formerResult] = hasComparableValues(form)
    ? [form.record, before ?? {}].map(assessBronchodilation)
    : []
  const isUnchanged = before && FEV1_KEYS.every((key) => isSameValue(before[key], form.record[key]))
  if (zqgjg) form.fill({ zqgjg }, { zqgjg: { text: '' } })
  else if (isUnchanged) return
  else if (form.origins.zqgjg || (formerResult && formerResult === form.record.zqgjg))
    form.fill({ zqgjg: '' })
})

/** Returns false for values that were copied from an earlier visit. */
const isFromToday = (form: Form, key: string) =>
  !isBlank(form.record[key]) && form.origins[key]?.day === undefined

export const hasTestBeforeDrug = (form: Form) => KEYS_BEFORE_DRUG.some((key) => isFromToday(form, key))

export const hasLungTestValues = (record: SpirometerValues) =>
  [record.fev1, record.fvc, getFev1Ratio(record), record.fev1Percent, record.pefPercent].some(
    (value) => value !== null,
  )

/** Returns all values of a test. Missing ones are empty, so that they overwrite those of an earlier test. */
export function toLungFunctionValues(form: Form, record: SpirometerValues, isAfterDrug: boolean): FormRecord {
  const { fev1, fvc, fev1Percent, pefPercent } = record
  const fev1Ratio = getFev1Ratio(record)
  const keys = isAfterDrug ? KEYS_AFTER_DRUG : KEYS_BEFORE_DRUG
  const values = isAfterDrug
    ? [fev1, fev1Ratio, fev1Percent]
    : [fev1, fvc, fev1Ratio, fev1Percent, pefPercent]
  const outdatedKeys = isAfterDrug ? [] : KEYS_AFTER_DRUG.filter((key) => !isFromToday(form, key))
  return Object.fromEntries([
    ...outdatedKeys.map((key) => [key, '']),
    // Clears the former result, because the new test may not give one.
    ...(assessBronchodilation(form.record) ? [['zqgjg', '']] : []),
    ...keys.map((key, position) => [key, values[position] ?? '']),
  ])
}

/** The spirometer's panel also shows vital signs, which the doctor can fill in with the test. */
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
