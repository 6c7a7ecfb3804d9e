/** What the spirometer measures, in the keys of the form. */
import { isBlank } from '@/common/values'
import type { CopdLungFunctionRecord } from '@/devices/types'
import type { FormRecord } from '@/forms/types'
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

const BEFORE = ['fev1', 'fvc1', 'fev1Fvc', 'fev1Yjz', 'pefYjz']

/** In millionths, so that 1.2 is exactly 0.2 more than 1.0. */
const exact = (litres: unknown) => Math.round(Number(litres) * 1_000_000)

const LEAST_RISE = exact(0.2)
const LEAST_PERCENT = 12

/** Whether the drug widens the airways: by 0.2 L and by 12 %. Nothing without both values. */
export function bronchodilation({ fev1, szhFev1 }: FormRecord): string | undefined {
  const [before, after] = [exact(fev1), exact(szhFev1)]
  if (!before || !after) return undefined
  const rise = after - before
  return rise >= LEAST_RISE && rise * 100 >= before * LEAST_PERCENT ? POSITIVE : NEGATIVE
}

export const hasTestBefore = (form: FormRecord) => BEFORE.some((key) => !isBlank(form[key]))

export const isSameTest = (one: Measured, other?: Measured) =>
  one.fev1 === other?.fev1 && one.fvc === other.fvc && one.pefPercent === other.pefPercent

export function lungFunctionValues(record: Measured, form: FormRecord, isAfterDrug: boolean): FormRecord {
  const { fev1, fvc, fev1Percent, pefPercent } = record
  const ratio = ratioOf(record)
  const values = given(
    isAfterDrug
      ? { szhFev1: fev1, szhFev1Fvc: ratio, szhFev1Yjz: fev1Percent }
      : { fev1, fvc1: fvc, fev1Fvc: ratio, fev1Yjz: fev1Percent, pefYjz: pefPercent },
  )
  const zqgjg = Object.keys(values).length ? bronchodilation({ ...form, ...values }) : undefined
  return { ...values, ...given({ zqgjg }) }
}

/** What the doctor takes over from the spirometer's panel, which knows vital signs, too. */
export function vitalSigns({
  respiratoryFrequency,
  spO2,
  heartRate,
  temperature,
}: CopdLungFunctionRecord): FormRecord {
  return given({ respiratoryFrequency, spText: spO2, heartRateText: heartRate, temperatureText: temperature })
}
