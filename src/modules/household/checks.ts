import { isSameIdNumber } from '@/common/id-card'
import { required, type ValidationRules } from '@/forms/checks'
import type { Form } from '@/forms/types'
import { type FamilyMember, HEAD_OF_HOUSEHOLD_CODE } from '@/records/household'

export const householdRules = ({ record }: Form): ValidationRules => ({
  headCertNum: required('请先确认个人信息'),
  divisionId: !!record.headCertNum && required('请选择所属网格'),
})

/**
 * Nobody becomes a member twice, nor the head without the ID number by which the household is known. `written` is the
 * member that is being corrected, `now` what the form makes of them.
 */
export const memberRules = (
  members: readonly FamilyMember[],
  written?: FamilyMember,
  now?: FamilyMember,
): ValidationRules => ({
  certNumId: {
    message: '该居民已是家庭成员',
    fails: (number) =>
      !isSameIdNumber(written?.certNumId, number) &&
      members.some(({ certNumId }) => isSameIdNumber(certNumId, number)),
  },
  relationship: {
    message: '请先填写户主的身份证号码',
    fails: (relationship) =>
      relationship === HEAD_OF_HOUSEHOLD_CODE && relationship !== written?.relationship && !now?.certNumId,
  },
})
