/** The class that a visit gets by its values, where the server sends limits. Nothing where it sends none. */
import { getAnalysisIdCard } from '@/common/id-card'
import type { SetOptions } from '@/config/types'
import type { FormRecord } from '@/forms/types'
import { isAtLeast } from './checks'
import { NOT_SATISFACTORY, SATISFACTORY } from './codes'

type Limits = Pick<SetOptions, 'followupClass'>

const ELDERLY = 64

export const isElderly = ({ certNumId }: FormRecord): boolean =>
  Number(getAnalysisIdCard(String(certNumId), 'age')) > ELDERLY

export function classByPressure(
  visit: FormRecord,
  { followupClass: limits }: Limits,
  isOld = isElderly(visit),
): string | undefined {
  if (!limits?.value) return undefined
  const { systolicPress, diastolicPress } = visit
  const isHigh = isOld
    ? isAtLeast(systolicPress, limits.systolicPress1) || isAtLeast(diastolicPress, limits.diastolicPress1)
    : isAtLeast(systolicPress, limits.systolicPress) || isAtLeast(diastolicPress, limits.diastolicPress)
  return isHigh ? NOT_SATISFACTORY : SATISFACTORY
}

export function classByGlucose(
  { fasBdGluMg }: FormRecord,
  { followupClass: limits }: Limits,
): string | undefined {
  if (!limits?.value) return undefined
  return isAtLeast(fasBdGluMg, limits.fasBdGluMg) ? NOT_SATISFACTORY : SATISFACTORY
}
