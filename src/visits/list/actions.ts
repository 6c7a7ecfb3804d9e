/** What the buttons beside a visit do. */
import { $toast } from '@/common/toast'
import { withLoadingMask } from '@/common/waiting'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { $goLevel2 } from '@/navigation/shortcuts'
import { describeMembership, HOUSEHOLD_HEAD_CONDITION } from '@/records/household'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { parseRecord } from '@/records/stored'
import { askForOtherKind } from '../choose-other-kind'
import { getVisitRecordKind, type VisitKindName } from '../kind'
import type { VisitRow } from './read-visits'

export const FAMILY_PAGE = recordKinds.household.page

export const openVisitPage = (kind: RecordKind, type: 'create' | 'edit', { id, certNumId }: VisitRow) =>
  $goLevel2(kind.page, certNumId ?? '', 'navigateTo', { type, id })

/** Begins a visit of another kind with what this one holds, for a resident who has that disease, too. */
export async function handleSwitch(name: VisitKindName, { id, certNumId }: VisitRow) {
  const { table, type } = getVisitRecordKind(name)
  const chosen = await askForOtherKind(name, certNumId ?? '', '居民没有其他可转换的疾病随访')
  if (!chosen) return
  const condition = `id = ? AND ${notDeletedCondition()}`
  const [visit] = await withLoadingMask('加载中...', () =>
    findModel<{ data: string }>(table, condition, [id]),
  )
  const form = parseRecord(visit?.data)
  if (!form) return $toast('数据解析失败')
  const data = type === undefined ? form : { ...form, type: String(type) }
  await $goLevel2(chosen.page, certNumId ?? '', 'navigateTo', { type: 'switch', data, kind: name })
}

/** Opens the contracts of the resident's household. An ID number that is empty or cut short names nobody. */
export async function handleGoFamily({ certNumId }: Pick<VisitRow, 'certNumId'>) {
  const condition = `${HOUSEHOLD_HEAD_CONDITION} AND ${notDeletedCondition()}`
  const find = () => findModel<{ id: number }>('familyFile', condition, [certNumId])
  const [family] = await withLoadingMask('加载中...', find)
  if (!family) return $toast((await describeMembership(certNumId)) ?? '该居民没有家医签约')
  await $goLevel2(FAMILY_PAGE, certNumId ?? '', 'navigateTo', { type: 'edit', id: family.id, index: 2 })
}
