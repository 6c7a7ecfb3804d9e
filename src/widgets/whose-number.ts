import { idNumberKey, validIdCard } from '@/common/id-card'
import { nameKey } from '@/common/text'
import { $toast } from '@/common/toast'
import { platform } from '@/platform'
import type { Resident } from './residents'

export type Owner = Pick<Resident, 'residentName' | 'certNumId'>

/** Answers whether whoever is written here is the one whose ID number was typed. Asks when the names differ. */
export async function isWhoseNumber(written: unknown, { residentName, certNumId }: Owner): Promise<boolean> {
  const name = nameKey(written)
  if (!name || !residentName || name === nameKey(residentName)) return true
  return platform.feedback.ask({
    title: '姓名和身份证号不一致',
    content: `身份证号${certNumId}的个人档案是${residentName}的，这里填写的是${written}。`,
    confirm: `改为${residentName}`,
    cancel: '重填身份证号',
  })
}

/** What there is to say of a number that can't be right. */
export const doubtAbout = (number: string): string =>
  number && !validIdCard(number) ? '无效身份证号码，请检查下' : ''

/** The number as it is stored. One that can't be right is the doctor's to correct, or to keep. */
export function checkedNumber(typed: string): string {
  const number = idNumberKey(typed)
  const doubt = doubtAbout(number)
  if (doubt) $toast(doubt)
  return number
}
