/** A resident's visits of one kind, as they are stored on this device. */
import dayjs from 'dayjs'
import { safeParse } from '@/common/text'
import { findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'

export type StoredVisit = TableRow<'followUp'>

const alive = notDeletedCondition()

/** Latest first. An empty ID number names nobody. */
export async function visitsOf(type: number, certNumId: string): Promise<StoredVisit[]> {
  if (!certNumId) return []
  const condition = `certNumId = ? AND type = ? AND ${alive} ORDER BY followupDate DESC`
  return findModel<StoredVisit>('followUp', condition, [certNumId.trim().toUpperCase(), type])
}

export async function visitWithId(id: unknown): Promise<StoredVisit | undefined> {
  const [visit] = await findModel<StoredVisit>('followUp', `id = ? AND ${alive}`, [id])
  return visit
}

/** Nothing when the stored form can't be read. */
export function formOf(visit: StoredVisit): FormRecord | undefined {
  const form = safeParse<FormRecord | null>(visit.data, null)
  return form && typeof form === 'object' && !Array.isArray(form) ? form : undefined
}

export const isOnDay = (visit: StoredVisit, day: string): boolean =>
  dayjs(Number(visit.followupDate)).isSame(day ? dayjs(day) : dayjs(), 'day')

export interface HistoryItem {
  id: number
  /** The day of the visit. */
  text: string
}

export async function readVisitDates(type: number, certNumId: string): Promise<HistoryItem[]> {
  if (!certNumId) return []
  const visits = await sqlModel<{ id: number; followupDate: number }>(
    `SELECT id, followupDate FROM followUp WHERE certNumId = ? AND type = ? AND ${alive} ORDER BY followupDate DESC`,
    [certNumId, type],
  )
  return visits.map(({ id, followupDate }) => ({
    id,
    text: dayjs(Number(followupDate)).format('YYYY-MM-DD'),
  }))
}
