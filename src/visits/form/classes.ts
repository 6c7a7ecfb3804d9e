/** Determines the visit class from measured values and the server's limits. It is undefined if either is missing. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isSettingOn } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { fillDerivedValues } from '@/forms/carry-over'
import type { Form, FormRecord } from '@/forms/types'
import { isAtLeast, isAtMost } from './checks'
import { isClassDerived, SATISFACTORY_CLASS, UNSATISFACTORY_CLASS } from './codes'

type ClassLimitSettings = Pick<SetOptions, 'followupClass'>

const ELDERLY_AGE_LIMIT = 64

export const isElderly = ({ certNumId }: FormRecord): boolean =>
  Number(getAnalysisIdCard(String(certNumId), 'age')) > ELDERLY_AGE_LIMIT

/** Ignores values without a limit. Some servers send limits only for blood pressure, or leave them empty. */
function classifyByLimits(
  ...valueLimitPairs: (readonly [value: unknown, limit: unknown])[]
): string | undefined {
  const comparablePairs = valueLimitPairs.filter((pair) => isAtLeast(...pair) || isAtMost(...pair))
  if (!comparablePairs.length) return undefined
  return comparablePairs.some((pair) => isAtLeast(...pair)) ? UNSATISFACTORY_CLASS : SATISFACTORY_CLASS
}

export function classifyByBloodPressure(
  visit: FormRecord,
  { followupClass: limits }: ClassLimitSettings,
  isOld = isElderly(visit),
): string | undefined {
  if (!limits || !isSettingOn(limits.value)) return undefined
  const { systolicPress, diastolicPress } = visit
  return isOld
    ? classifyByLimits([systolicPress, limits.systolicPress1], [diastolicPress, limits.diastolicPress1])
    : classifyByLimits([systolicPress, limits.systolicPress], [diastolicPress, limits.diastolicPress])
}

export const classifyByGlucose = (
  { fasBdGluMg }: FormRecord,
  { followupClass: limits }: ClassLimitSettings,
): string | undefined =>
  limits && isSettingOn(limits.value) ? classifyByLimits([fasBdGluMg, limits.fasBdGluMg]) : undefined

/**
 * Updates the visit class after a value that determines it has changed. If the doctor has recorded an adverse reaction
 * or a complication in this visit, that class stays.
 */
export function updateVisitClass(
  form: Form,
  keys: readonly string[],
  classify: typeof classifyByGlucose,
): void {
  if (!isClassDerived(form.record) && !form.origins.followupClass) return
  const followupClass = classify(form.record, form.settings())
  if (followupClass) fillDerivedValues(form, keys, { followupClass })
}
