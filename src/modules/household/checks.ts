import { isSameIdNumber } from '@/common/id-card'
import { required, type ValidationRules } from '@/forms/checks'
import type { Form } from '@/forms/types'
import { type FamilyMember, HEAD_OF_HOUSEHOLD_CODE } from '@/records/household'

export const householdRules = ({ record }: Form): ValidationRules => ({
  headCertNum: required('请先确认个人信息'),
  divisionId: !!record.headCertNum && required('请选择所属网格'),
})

/**
 * Prevents duplicate members, and a head without an ID number, because this number identifies the household.
 * `formerMember` is the member before the correction, and `enteredMember` has the values in the form.
 */
export const memberRules = (
  members: readonly FamilyMember[],
  formerMember?: FamilyMember,
  enteredMember?: FamilyMember,
): ValidationRules => ({
  certNumId: {
    message: '该居民已是家庭成员',
    fails: (number) =>
      !isSameIdNumber(formerMember?.certNumId, number) &&
      members.some(({ certNumId }) => isSameIdNumber(certNumId, number)),
  },
  relationship: {
    message: '请先填写户主的身份证号码',
    fails: (relationship) =>
      relationship === HEAD_OF_HOUSEHOLD_CODE &&
      relationship !== formerMember?.relationship &&
      !enteredMember?.certNumId,
  },
})
