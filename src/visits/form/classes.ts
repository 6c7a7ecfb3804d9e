/** The class that a visit gets by its values. Nothing where the server sends no limits, or nothing was measured. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isSettingOn } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { fillDerivedValues } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import { isAtLeast, isAtMost } from './checks'
import { isClassDerived, NOT_SATISFACTORY, SATISFACTORY } from './codes'

type Limits = Pick<SetOptions, 'followupClass'>

const ELDERLY = 64

export const isElderly = ({ certNumId }: FormRecord): boolean =>
  Number(getAnalysisIdCard(String(certNumId), 'age')) > ELDERLY

/** By the values for which there is a limit. Some servers send limits for the pressure alone, or leave them empty. */
function classBy(...pairs: (readonly [value: unknown, limit: unknown])[]): string | undefined {
  const compared = pairs.filter((pair) => isAtLeast(...pair) || isAtMost(...pair))
  if (!compared.length) return undefined
  return compared.some((pair) => isAtLeast(...pair)) ? NOT_SATISFACTORY : SATISFACTORY
}

export function classifyByPressure(
  visit: FormRecord,
  { followupClass: limits }: Limits,
  isOld = isElderly(visit),
): string | undefined {
  if (!limits || !isSettingOn(limits.value)) return undefined
  const { systolicPress, diastolicPress } = visit
  return isOld
    ? classBy([systolicPress, limits.systolicPress1], [diastolicPress, limits.diastolicPress1])
    : classBy([systolicPress, limits.systolicPress], [diastolicPress, limits.diastolicPress])
}

export const classifyByGlucose = (
  { fasBdGluMg }: FormRecord,
  { followupClass: limits }: Limits,
): string | undefined =>
  limits && isSettingOn(limits.value) ? classBy([fasBdGluMg, limits.fasBdGluMg]) : undefined

/**
 * After one of the values was typed by which a visit gets its class. A reaction or complication that the doctor has found
 * in this visit stays; one that has come along from an earlier visit gives way. Without limits the doctor chooses.
 */
export function updateVisitClass(
  form: Form,
  keys: readonly string[],
  classOf: typeof classifyByGlucose,
): void {
  if (!isClassDerived(form.record) && !form.origins.followupClass) return
  const followupClass = classOf(form.record, form.settings())
  if (followupClass) fillDerivedValues(form, keys, { followupClass })
}
