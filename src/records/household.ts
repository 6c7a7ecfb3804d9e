/** What is told of a household without opening it. */

import type { StoredRecord } from './stored'

const formsOf = (list: unknown): StoredRecord[] =>
  Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : []

/** "王秀英@02，李强@10": each member's name and relationship to the head. */
export function buildFamilySignMembersText(members: unknown): string {
  if (!Array.isArray(members)) return ''
  return members.map((member) => `${member?.residentName ?? ''}@${member?.relationship ?? ''}`).join('，')
}

const timeOf = (value: unknown) => (value ? new Date(String(value)).getTime() : Number.NaN)

/** The contract that was signed last; the first one when nobody knows when they were signed. */
export function findLatestFamilyContractForm(contracts: unknown): StoredRecord | undefined {
  return formsOf(contracts).reduce<StoredRecord | undefined>((latest, contract) => {
    if (!latest) return contract
    const signed = timeOf(contract.signaTime)
    const isLater =
      signed > timeOf(latest.signaTime) || (!Number.isNaN(signed) && Number.isNaN(timeOf(latest.signaTime)))
    return isLater ? contract : latest
  }, undefined)
}

/** When the household's latest contract ends, 0 when there is none. */
export const resolveFamilyContractLatestTermEndTimestamp = (contracts: unknown): number =>
  timeOf(findLatestFamilyContractForm(contracts)?.validTermYear) || 0

const marksOf = ({ certNumId, residentName }: StoredRecord): string[] =>
  [certNumId, residentName].map((mark) => String(mark ?? '').trim()).filter(Boolean)

/** The people of the first list whom the second lacks, by name: "张三、李四". Whoever is there has the same number or name. */
export function resolveFamilyMemberMissingNames(members: unknown, otherMembers: unknown, limit = 8): string {
  const present = new Set(formsOf(otherMembers).flatMap(marksOf))
  const missing = formsOf(members).filter((member) => {
    const marks = marksOf(member)
    return marks.length > 0 && !marks.some((mark) => present.has(mark))
  })
  const names = [...new Set(missing.map(({ residentName }) => residentName || '未命名成员'))]
  const text = names.slice(0, limit).join('、')
  return names.length > limit ? `${text} 等 ${names.length} 人` : text
}
