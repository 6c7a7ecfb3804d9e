/*
 * Requires an ID number, and a division once that number is present.
 */
import { required, type ValidationRules } from '@/forms/checks'
import type { Form } from '@/forms/types'

export const archiveRules = ({ record }: Form): ValidationRules => ({
  certNumId: required('请先确认个人信息'),
  divisionId: !!record.certNumId && required('请选择网格地址'),
})
