/** Households get special care: most edits leave an uploaded one "已上传", and losing a member is easily missed. */
import dayjs from 'dayjs'
import type { Form } from './form'

const time = (text: unknown) => dayjs(text ? String(text) : Number.NaN).valueOf()

const listOf = (household: Form, name: string): Form[] | undefined => {
  const list = household[name]
  return Array.isArray(list) ? list.filter((item) => typeof item === 'object' && item !== null) : undefined
}

/** Signed or changed here, and without the number that the server gives. */
const isUnsent = ({ modStat, no }: Form) => modStat === '2' && !no

/** Whether the household was saved here after the server last spoke of it, or holds a contract that the server lacks. */
export function hasUnsentEdits(local: Form, server: Form): boolean {
  const { infoModStat, handeTime, updateTime } = local
  if (infoModStat === '2' && (updateTime === server.updateTime || time(handeTime) > time(updateTime)))
    return true
  const received = (listOf(server, 'contractFormList') ?? []).map(({ signaTime }) => time(signaTime))
  return (listOf(local, 'contractFormList') ?? []).some(
    (contract) => isUnsent(contract) && !received.includes(time(contract.signaTime)),
  )
}

/** -1 when the household has no list of members. */
export const countMembers = (household: Form): number => listOf(household, 'familyMemberList')?.length ?? -1

/** The same text for the same people, whatever their order. */
export const describeMembers = (household: Form): string | undefined =>
  listOf(household, 'familyMemberList')
    ?.map(({ certNumId, residentName }) => String(certNumId || residentName).toUpperCase())
    .sort()
    .join()
