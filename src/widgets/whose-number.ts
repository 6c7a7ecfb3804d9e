import { normalizeIdNumber, validIdCard } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { $toast } from '@/common/toast'
import { platform } from '@/platform'
import type { Resident } from './residents'

export type IdNumberOwner = Pick<Resident, 'residentName' | 'certNumId'>

/** Answers whether whoever is written here is the one whose ID number was typed. Asks when the names differ. */
export async function confirmIdNumberOwner(
  written: unknown,
  { residentName, certNumId }: IdNumberOwner,
): Promise<boolean> {
  const name = normalizeName(written)
  if (!name || !residentName || name === normalizeName(residentName)) return true
  return platform.feedback.ask({
    title: '姓名和身份证号不一致',
    content: `身份证号${certNumId}的个人档案是${residentName}的，这里填写的是${written}。`,
    confirm: `改为${residentName}`,
    cancel: '重填身份证号',
  })
}

/** What there is to say of a number that can't be right. */
export const getIdNumberWarning = (number: string): string =>
  number && !validIdCard(number) ? '无效身份证号码，请检查下' : ''

/** The number as it is stored. One that can't be right is the doctor's to correct, or to keep. */
export function toCheckedIdNumber(typed: string): string {
  const number = normalizeIdNumber(typed)
  const doubt = getIdNumberWarning(number)
  if (doubt) $toast(doubt)
  return number
}
