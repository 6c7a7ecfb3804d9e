import { type Rules, required } from '@/forms/checks'
import type { Form } from '@/forms/types'

export const archiveRules = ({ record }: Form): Rules => ({
  certNumId: required('请先确认个人信息'),
  divisionId: !!record.certNumId && required('请选择网格地址'),
})
