import { isSameIdNumber } from '@/common/id-card'
import { type Rules, required } from '@/forms/checks'
import type { Form } from '@/forms/types'
import type { FamilyMember } from '@/records/household'

export const householdRules = ({ record }: Form): Rules => ({
  headCertNum: required('请先确认个人信息'),
  divisionId: !!record.headCertNum && required('请选择所属网格'),
})

/** Nobody becomes a member twice. `written` is the member that is being corrected. */
export const memberRules = (members: readonly FamilyMember[], written?: FamilyMember): Rules => ({
  certNumId: {
    message: '该居民已是家庭成员',
    fails: (number) =>
      !isSameIdNumber(written?.certNumId, number) &&
      members.some(({ certNumId }) => isSameIdNumber(certNumId, number)),
  },
})
