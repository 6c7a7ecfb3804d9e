/** The class that a visit gets by its values. Nothing where the server sends no limits, or nothing was measured. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isBlank } from '@/common/values'
import type { SetOptions } from '@/config/types'
import { fillFrom } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import { isAtLeast } from './checks'
import { isClassByValues, NOT_SATISFACTORY, SATISFACTORY } from './codes'

type Limits = Pick<SetOptions, 'followupClass'>

const ELDERLY = 64

export const isElderly = ({ certNumId }: FormRecord): boolean =>
  Number(getAnalysisIdCard(String(certNumId), 'age')) > ELDERLY

export function classByPressure(
  visit: FormRecord,
  { followupClass: limits }: Limits,
  isOld = isElderly(visit),
): string | undefined {
  const { systolicPress, diastolicPress } = visit
  if (!limits?.value || (isBlank(systolicPress) && isBlank(diastolicPress))) return undefined
  const isHigh = isOld
    ? isAtLeast(systolicPress, limits.systolicPress1) || isAtLeast(diastolicPress, limits.diastolicPress1)
    : isAtLeast(systolicPress, limits.systolicPress) || isAtLeast(diastolicPress, limits.diastolicPress)
  return isHigh ? NOT_SATISFACTORY : SATISFACTORY
}

export function classByGlucose(
  { fasBdGluMg }: FormRecord,
  { followupClass: limits }: Limits,
): string | undefined {
  if (!limits?.value || isBlank(fasBdGluMg)) return undefined
  return isAtLeast(fasBdGluMg, limits.fasBdGluMg) ? NOT_SATISFACTORY : SATISFACTORY
}

/**
 * After one of the values was typed by which a visit gets its class. A reaction or complication that the doctor has found
 * in this visit stays; one that has come along from an earlier visit gives way. Without limits the doctor chooses.
 */
export function renewClass(form: Form, keys: readonly string[], classOf: typeof classByGlucose): void {
  if (!isClassByValues(form.record) && !form.origins.followupClass) return
  const followupClass = classOf(form.record, form.settings())
  if (followupClass) fillFrom(form, keys, { followupClass })
}
