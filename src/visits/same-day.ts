import dayjs from 'dayjs'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'

export interface SameDayLookup {
  followUpTableName: 'followUp' | 'commonFollowUp'
  certNumId: string | undefined
  /** In milliseconds, as in the row. If it is missing or invalid, today is used. */
  followupDateMillis: number | undefined
  /** Not needed for general visits, which have their own table. */
  followUpType?: number | undefined
  /** The row ID of the edited visit itself, which is no duplicate. */
  excludeRecordId?: number | string | undefined
}

/**
 * Returns the row ID of a visit of the same kind that the resident already has on that day, in local time. Returns an
 * empty text if there is none.
 */
export async function findSameDayFollowUpRecordId(lookup: SameDayLookup): Promise<number | ''> {
  const { followUpTableName, certNumId, followupDateMillis, followUpType, excludeRecordId = '' } = lookup
  if (!certNumId) return ''
  const visitDate = dayjs(followupDateMillis)
  const day = visitDate.isValid() ? visitDate : dayjs()
  const conditions: [condition: string, ...values: unknown[]][] = [
    [buildResidentCondition(), certNumId],
    ['followupDate BETWEEN ? AND ?', day.startOf('day').valueOf(), day.endOf('day').valueOf()],
    [notDeletedCondition()],
  ]
  if (followUpType !== undefined) conditions.push(['type = ?', followUpType])
  if (excludeRecordId !== '') conditions.push(['id <> ?', excludeRecordId])
  const [visit] = await sqlModel<{ id: number }>(
    `SELECT id FROM ${followUpTableName} WHERE ${conditions.map(([condition]) => condition).join(' AND ')} LIMIT 1`,
    conditions.flatMap(([, ...values]) => values),
  )
  return visit?.id ?? ''
}
