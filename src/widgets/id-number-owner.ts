import { normalizeIdNumber, validIdCard } from '@/common/id-card'
import { normalizeName } from '@/common/text'
import { $toast } from '@/common/toast'
import { platform } from '@/platform'
import type { Resident } from './residents'

export type IdNumberOwner = Pick<Resident, 'residentName' | 'certNumId'>

/**
 * Asks the doctor if the entered name differs from that of the ID number's owner. Returns false if the doctor wants to
 * correct the ID number.
 */
export async function confirmIdNumberOwner(
  enteredName: unknown,
  { residentName, certNumId }: IdNumberOwner,
): Promise<boolean> {
  const normalizedName = normalizeName(enteredName)
  if (!normalizedName || !residentName || normalizedName === normalizeName(residentName)) return true
  return platform.feedback.ask({
    title: '姓名和身份证号不一致',
    content: `身份证号${certNumId}的个人档案是${residentName}的，这里填写的是${enteredName}。`,
    confirm: `改为${residentName}`,
    cancel: '重填身份证号',
  })
}

export const getIdNumberWarning = (number: string): string =>
  number && !validIdCard(number) ? '无效身份证号码，请检查下' : ''

/** Returns the ID number in the form in which it is stored. Warns the doctor if it is invalid, but allows it. */
export function normalizeAndCheckIdNumber(typedNumber: string): string {
  const idNumber = normalizeIdNumber(typedNumber)
  const warning = getIdNumberWarning(idNumber)
  if (warning) $toast(warning)
  return idNumber
}
