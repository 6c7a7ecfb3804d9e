/** What the buttons beside a visit do. */
import { $toast } from '@/common/toast'
import { findModel } from '@/database/connection'
import { notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { $goLevel2 } from '@/navigation/shortcuts'
import { platform } from '@/platform'
import { chooseOtherKind } from '../choose-other-kind'
import type { VisitKind } from '../kind'
import { formOf, visitWithId } from '../stored-visits'
import type { VisitRow } from './rows'

export const FAMILY_PAGE = '/pages/demo/fang/familyInfo'

export type ListedKind = Pick<VisitKind, 'name' | 'page' | 'type' | 'turnsInto'>

export const goToVisit = (kind: ListedKind, type: 'create' | 'edit', { id, certNumId }: VisitRow) =>
  $goLevel2(kind.page, certNumId ?? '', 'navigateTo', { type, id })

export async function deleteVisit({ name }: ListedKind, row: VisitRow): Promise<void> {
  const { id, certNumId, residentName } = row
  const content = `是否删除 ${residentName} ${certNumId} ${name}`
  if (!(await platform.feedback.ask({ title: '警告', content }))) return
  try {
    const note = { action: 'delete', table: 'followUp', id, certNumId, residentName } as const
    const deleted = await softDeleteModel('followUp', 'id = ?', note, [id])
    $toast(deleted ? '删除成功' : '记录不存在或已删除')
    platform.events.emit('refresh', { refresh: true })
  } catch (error) {
    console.error('删除失败', error)
    $toast('删除失败，请重试')
  }
}

/** Begins a visit of another kind with what this one holds, for a resident who has that disease, too. */
export async function handleSwitch(kind: ListedKind, { id, certNumId }: VisitRow) {
  const chosen = await chooseOtherKind(kind, certNumId ?? '', '居民没有其他可转换的疾病随访')
  if (!chosen) return
  const visit = await visitWithId(id)
  const form = visit && formOf(visit)
  if (!form) return $toast('数据解析失败')
  const data = { ...form, type: String(kind.type) }
  await $goLevel2(chosen.page, certNumId ?? '', 'navigateTo', { type: 'switch', data })
}

/** Opens the contracts of the resident's household. Without an ID number nobody is looked for. */
export async function handleGoFamily({ certNumId }: VisitRow) {
  const condition = `headCertNum LIKE ? AND ${notDeletedCondition()}`
  const [family] = certNumId
    ? await findModel<{ id: number }>('familyFile', condition, [`%${certNumId}%`])
    : []
  if (!family) return $toast('该居民没有家医签约')
  await $goLevel2(FAMILY_PAGE, certNumId ?? '', 'navigateTo', { type: 'edit', id: family.id, index: 2 })
}
