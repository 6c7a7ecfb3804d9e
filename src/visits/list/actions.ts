/** Handles the buttons in the rows of a visit list. */

import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { $goLevel2 } from '@/navigation/shortcuts'
import { describeHouseholdMembership, HOUSEHOLD_HEAD_CONDITION } from '@/records/household'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { parseRecord } from '@/records/stored-record'
import { askForConversionKind } from '../choose-conversion-kind'
import { getVisitRecordKind, type VisitKindName } from '../kind'
import type { VisitRow } from './read-visits'

export const HOUSEHOLD_PAGE = recordKinds.household.page

/**
 * The row's id goes along for 'create' too, so the page learns from which visit it was opened. A
 * row without an ID number passes an empty string.
 */
export const openVisitPage = (kind: RecordKind, type: 'create' | 'edit', { id, certNumId }: VisitRow) =>
  $goLevel2(kind.page, certNumId ?? '', 'navigateTo', { type, id })

/** Asks for another disease of the resident, and opens a new visit for it with the values of this one. */
export async function handleSwitch(name: VisitKindName, { id, certNumId }: VisitRow) {
  const { table, type } = getVisitRecordKind(name)
  const targetKind = await askForConversionKind(name, certNumId ?? '', '居民没有其他可转换的疾病随访')
  if (!targetKind) return
  // List rows carry only selected columns and form fields, so the complete visit is read again by
  // its id. A visit deleted since the list was loaded is not found.
  const condition = `id = ? AND ${notDeletedCondition()}`
  const [visit] = await withLoadingMask('加载中...', () =>
    findModel<{ data: string }>(table, condition, [id]),
  )
  const record = parseRecord(visit?.data)
  if (!record) return $toast('数据解析失败')
  // Kinds that share a table differ by `type`. It is written over any `type` in the record, as
  // text: 1 becomes '1'. A kind without a type passes its record on unchanged.
  const recordWithType = type === undefined ? record : { ...record, type: String(type) }
  await $goLevel2(targetKind.page, certNumId ?? '', 'navigateTo', {
    type: 'switch',
    data: recordWithType,
    kind: name,
  })
}

/** Opens the contracts of the household whose head is the resident. */
export async function handleGoFamily({ certNumId }: Pick<VisitRow, 'certNumId'>) {
  const condition = `${HOUSEHOLD_HEAD_CONDITION} AND ${notDeletedCondition()}`
  const findHousehold = () => findModel<{ id: number }>('familyFile', condition, [certNumId])
  const [household] = await withLoadingMask('加载中...', findHousehold)
  // Reached when the resident heads no household. The message then describes the resident's
  // membership, and the fixed text stands in when that description is null or undefined.
  if (!household) return $toast((await describeHouseholdMembership(certNumId)) ?? '该居民没有家医签约')
  await $goLevel2(HOUSEHOLD_PAGE, certNumId ?? '', 'navigateTo', { type: 'edit', id: household.id, index: 2 })
}
