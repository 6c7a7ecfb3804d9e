/** What the spirometer measures, in the keys of the form. */
import { isBlank } from '@/common/values'
import type { CopdLungFunctionRecord } from '@/devices/types'
import type { Form, FormRecord } from '@/forms/types'
import { withUndo } from '@/forms/way-back'
import { isSameValue } from '@/records/versions'
import { NEGATIVE, POSITIVE } from './options'

type Measured = Pick<
  CopdLungFunctionRecord,
  'fev1' | 'fvc' | 'fev1Fvc' | 'fev1FvcPercent' | 'fev1Percent' | 'pefPercent'
>

const given = (values: FormRecord): FormRecord =>
  Object.fromEntries(Object.entries(values).filter(([, value]) => !isBlank(value)))

/** In whole percent. The device's own figure can be beyond what there is. */
function ratioOf({ fev1Fvc, fev1FvcPercent }: Measured): number | null {
  if (fev1Fvc !== null) return Math.round(100 * fev1Fvc)
  return fev1FvcPercent !== null && fev1FvcPercent <= 100 ? fev1FvcPercent : null
}

const BEFORE_DRUG = ['fev1', 'fvc1', 'fev1Fvc', 'fev1Yjz', 'pefYjz']
const AFTER_DRUG = ['szhFev1', 'szhFev1Fvc', 'szhFev1Yjz']

/** In millionths, so that 1.2 is exactly 0.2 more than 1.0. */
const exact = (litres: unknown) => Math.round(Number(litres) * 1_000_000)

const LEAST_RISE = exact(0.2)
const LEAST_PERCENT = 12

/** Whether the drug widens the airways: by 0.2 L and by 12 %. Nothing without both values. */
export function assessBronchodilation({ fev1, szhFev1 }: FormRecord): string | undefined {
  const [before, after] = [exact(fev1), exact(szhFev1)]
  if (!before || !after) return undefined
  const rise = after - before
  return rise >= LEAST_RISE && rise * 100 >= before * LEAST_PERCENT ? POSITIVE : NEGATIVE
}

const COMPARED = ['fev1', 'szhFev1']

/** A value of today and one of an earlier visit were no test together. */
const isOneTest = ({ origins }: Form) => origins.fev1?.day === origins.szhFev1?.day

/** Follows the values, and may be chosen by hand as long as one of them is missing. */
export const updateBronchodilationResult = withUndo(['zqgjg'], COMPARED, (form, _value, before) => {
  const [zqgjg, former] = isOneTest(form) ? [form.record, before ?? {}].map(assessBronchodilation) : []
  const isAsBefore = before && COMPARED.every((key) => isSameValue(before[key], form.record[key]))
  if (zqgjg) form.fill({ zqgjg }, { zqgjg: { text: '' } })
  else if (isAsBefore) return
  else if (form.origins.zqgjg || (former && former === form.record.zqgjg)) form.fill({ zqgjg: '' })
})

/** Values of an earlier visit don't count. */
const isOfToday = (form: Form, key: string) =>
  !isBlank(form.record[key]) && form.origins[key]?.day === undefined

export const hasTestBefore = (form: Form) => BEFORE_DRUG.some((key) => isOfToday(form, key))

export const hasLungTestValues = (record: Measured) =>
  [record.fev1, record.fvc, ratioOf(record), record.fev1Percent, record.pefPercent].some(
    (value) => value !== null,
  )

/** All fields of the test, so that nothing of an earlier one remains. */
export function toLungFunctionValues(form: Form, record: Measured, isAfterDrug: boolean): FormRecord {
  const { fev1, fvc, fev1Percent, pefPercent } = record
  const ratio = ratioOf(record)
  const keys = isAfterDrug ? AFTER_DRUG : BEFORE_DRUG
  const values = isAfterDrug ? [fev1, ratio, fev1Percent] : [fev1, fvc, ratio, fev1Percent, pefPercent]
  const outdated = isAfterDrug ? [] : AFTER_DRUG.filter((key) => !isOfToday(form, key))
  return Object.fromEntries([
    ...outdated.map((key) => [key, '']),
    // It was concluded from values that go, and the new ones may tell nothing.
    ...(assessBronchodilation(form.record) ? [['zqgjg', '']] : []),
    ...keys.map((key, position) => [key, values[position] ?? '']),
  ])
}

/** What the doctor takes over from the spirometer's panel, which knows vital signs, too. */
export function toVitalSigns({
  respiratoryFrequency,
  spO2,
  heartRate,
  temperature,
}: CopdLungFunctionRecord): FormRecord {
  return given({ respiratoryFrequency, spText: spO2, heartRateText: heartRate, temperatureText: temperature })
}
