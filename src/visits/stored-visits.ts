/** A resident's visits of one kind, as they are stored on this device. */
import { timeToDay } from '@/common/dates'
import { findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import { readRecord } from '@/records/stored'

export type StoredVisit = TableRow<'followUp'>

const alive = notDeletedCondition()

/** Latest first. An ID number may end in "x" or "X". */
const ofResident = `certNumId IN (?1, upper(?1), lower(?1)) AND type = ?2 AND ${alive} ORDER BY followupDate DESC`

/** An empty ID number names nobody. */
export async function visitsOf(type: number, certNumId: string): Promise<StoredVisit[]> {
  return certNumId ? findModel<StoredVisit>('followUp', ofResident, [certNumId, type]) : []
}

export async function visitWithId(id: unknown): Promise<StoredVisit | undefined> {
  const [visit] = await findModel<StoredVisit>('followUp', `id = ? AND ${alive}`, [id])
  return visit
}

export const formOf = (visit: StoredVisit): FormRecord | undefined => readRecord(visit.data)

const DAY_MS = 86_400_000

/** Rows hold the moment at which a day begins in UTC. Any other moment was the time of a save, where the device is. */
export const dayOf = (time: unknown): string =>
  timeToDay(Number(time), Number(time) % DAY_MS ? 'local' : 'utc')

export interface HistoryItem {
  id: number
  /** The day of the visit. */
  text: string
}

export async function readVisitDates(type: number, certNumId: string): Promise<HistoryItem[]> {
  if (!certNumId) return []
  const visits = await sqlModel<{ id: number; followupDate: number }>(
    `SELECT id, followupDate FROM followUp WHERE ${ofResident}`,
    [certNumId, type],
  )
  return visits.map(({ id, followupDate }) => ({
    id,
    text: dayOf(followupDate),
  }))
}
