/** Asks the platform about records that it never answered for, because it would take a second upload for another one. */

import { pullSuifangData } from '@/api/endpoints'
import { isRecord } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import { editRow, sqlModel } from '@/database/connection'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import { unansweredRows } from '@/sync/unanswered'
import { kinds, type UploadKind } from './kinds'

const REQUESTS_AT_ONCE = 5

interface Visit {
  id: number
  certNumId: string
  followupDate: number
}

/**
 * The platform shows a resident's latest visit only. Empty when it doesn't hold this one, undefined when that can't be
 * told.
 */
async function findServerId(kind: UploadKind, visit: Visit): Promise<string | undefined> {
  const parts = await pullSuifangData({ certNumIds: [visit.certNumId] }, { silent: true })
  if (!Array.isArray(parts)) return undefined
  const latest = parts.map((part) => part?.body?.[kinds[kind].latest]).find(isRecord)
  const day = formatLocalSyncDateKey(visit.followupDate)
  const latestDay = formatLocalSyncDateKey(latest?.followupDate)
  if (latestDay < day) return ''
  return latestDay === day && latest?.id ? String(latest.id) : undefined
}

/**
 * Gives those of the rows that the platform holds its identifier. Answers the rows of which nobody knows; the next
 * complete download of their table settles them.
 */
export async function settleUnanswered(kind: UploadKind, ids: readonly number[]): Promise<number[]> {
  const { table } = kinds[kind]
  const visits = await sqlModel<Visit>(
    `SELECT id, certNumId, followupDate FROM ${table}
     WHERE id ${IN_LIST} AND ifnull(itemId, '') = '' AND certNumId != ''`,
    [unansweredRows(table).filter((id) => ids.includes(id))],
  )
  const unclear: number[] = []
  for await (const batch of inBatches(visits, REQUESTS_AT_ONCE)) {
    await Promise.all(
      batch.map(async (visit) => {
        const itemId = await findServerId(kind, visit)
        if (itemId) await editRow(table, visit.id, { itemId })
        else if (itemId === undefined) unclear.push(visit.id)
      }),
    )
  }
  return unclear
}
