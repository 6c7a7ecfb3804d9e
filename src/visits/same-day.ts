import dayjs from 'dayjs'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'

export interface SameDayLookup {
  followUpTableName: 'followUp' | 'commonFollowUp'
  certNumId: string | undefined
  /** As the row's `followupDate` holds it. Today stands in for what is no date. */
  followupDateMillis: number | undefined
  /** The kind of visit; general visits have a table of their own. */
  followUpType?: number | undefined
  /** The visit that is being edited, which is no double of itself. */
  excludeRecordId?: number | string | undefined
}

/**
 * The id of a visit of the same kind that the resident already has on that day, or the empty text. The day is the
 * local one around the moment that the row holds.
 */
export async function findSameDayFollowUpRecordId(lookup: SameDayLookup): Promise<number | ''> {
  const { followUpTableName, certNumId, followupDateMillis, followUpType, excludeRecordId = '' } = lookup
  if (!certNumId) return ''
  const date = dayjs(followupDateMillis)
  const day = date.isValid() ? date : dayjs()
  const conditions: [condition: string, ...values: unknown[]][] = [
    [buildResidentCondition(), certNumId],
    ['followupDate BETWEEN ? AND ?', day.startOf('day').valueOf(), day.endOf('day').valueOf()],
    [notDeletedCondition()],
  ]
  if (followUpType !== undefined) conditions.push(['type = ?', followUpType])
  if (excludeRecordId !== '') conditions.push(['id <> ?', excludeRecordId])
  const [found] = await sqlModel<{ id: number }>(
    `SELECT id FROM ${followUpTableName} WHERE ${conditions.map(([condition]) => condition).join(' AND ')} LIMIT 1`,
    conditions.flatMap(([, ...values]) => values),
  )
  return found?.id ?? ''
}
