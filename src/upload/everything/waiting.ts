/** The records that "一键上传" offers: of each kind those that were never sent since their last change. */
import { normalizeIdNumber } from '@/common/id-card'
import { buildTypeCondition, businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { readSpecialArchives, type SpecialArchiveKey } from '@/database/special-archives'
import { buildDueVisitCondition } from '@/database/unsent'
import { kindsWith, type RecordKind, recordKinds } from '@/records/kinds'
import { readFailedUploads } from '../failures'
import type { UploadKindName } from '../kinds'
import { findOutdatedRows } from '../prepare'
import { getRecordStore } from '../stores/store'
import { buildSupersededCondition } from '../stores/table-rows'
import type { RowId, UploadRow } from '../types'

/** In the order in which the doctor reads them. */
export const OFFERED_KINDS = kindsWith('amongAll').map((kind) => {
  const { name: choice, amongAll }: RecordKind = recordKinds[kind]
  return { kind, choice, title: choice, ...amongAll! }
})

export type OfferedKind = (typeof OFFERED_KINDS)[number]['kind']

/** The server wants a resident's archive before the special ones, and those before the visits, except for COPD. */
export const SENDING_ORDER = [...OFFERED_KINDS].sort((a, b) => a.turn - b.turn).map(({ kind }) => kind)

export type WaitingRows = Record<OfferedKind, UploadRow[]>

const WAITING = `uploadStatus = '未上传' AND ${notDeletedCondition()}`

/** One a resident, as the server takes them. */
async function waitingArchives(): Promise<UploadRow[]> {
  const rows = await sqlModel<UploadRow>(
    `SELECT id, certNumId, lastTime FROM profile AS one
     WHERE ${WAITING} AND NOT ${buildSupersededCondition('profile', 'one')} ORDER BY id`,
  )
  const older = findOutdatedRows(rows)
  return rows.filter((row) => !older.has(row))
}

/** Also earlier ones: who was visited twice since the last upload has two that the server doesn't know. */
const waitingVisits = ({ table, type }: RecordKind) =>
  sqlModel<UploadRow>(
    `SELECT id FROM ${table}
     WHERE ${buildTypeCondition(type)} AND ${WAITING} AND NOT ${buildDueVisitCondition(businessTables.followUp)} ORDER BY followupDate`,
  )

function waitingSpecialArchives(storedAs: SpecialArchiveKey, archives: readonly UploadRow[]): UploadRow[] {
  const residents = new Set(archives.map(({ certNumId }) => normalizeIdNumber(certNumId)))
  try {
    return readSpecialArchives(storedAs)
      .map((entry) => ({ ...entry, id: String(entry.certNumId) }))
      .filter(({ id }) => id && residents.has(normalizeIdNumber(id)))
  } catch (error) {
    console.error('专档读取失败', error)
    return []
  }
}

export async function findWaitingRows(): Promise<WaitingRows> {
  const profile = await waitingArchives()
  const found = OFFERED_KINDS.map(async ({ kind }) => {
    const { storedAs }: RecordKind = recordKinds[kind]
    if (storedAs) return [kind, waitingSpecialArchives(storedAs, profile)]
    return [kind, kind === 'profile' ? profile : await waitingVisits(recordKinds[kind])]
  })
  return Object.fromEntries(await Promise.all(found))
}

const countWaiting = (name: UploadKindName): Promise<number> =>
  getRecordStore(name)
    .countWaiting()
    .catch((error) => {
      console.error('未上传数据读取失败', error)
      return 0
    })

/**
 * What only its own list sends: other kinds, special archives of residents whose archive doesn't wait, and what was
 * refused, once the doctor has read why.
 */
export async function countWaitingElsewhere(
  offered: Partial<WaitingRows>,
): Promise<{ name: string; count: number }[]> {
  const unread = await readFailedUploads()
  const found = kindsWith('upload').map(async (name) => {
    const kind: RecordKind = recordKinds[name]
    const here = offered[name as OfferedKind]
    const isWhole = here !== undefined && !kind.storedAs
    const waiting = isWhole ? 0 : (await countWaiting(name)) - (here?.length ?? 0)
    const isRead = (id: RowId) => !unread.some((one) => one.kind === name && String(one.id) === String(id))
    const refused = await getRecordStore(name).findRefused()
    return { name: kind.name, count: waiting + refused.filter(isRead).length }
  })
  return (await Promise.all(found)).filter(({ count }) => count > 0)
}
