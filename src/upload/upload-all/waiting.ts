/** Finds the records that "一键上传" offers: unsent ones that the server hasn't refused. */
import { normalizeIdNumber } from '@/common/id-card'
import { buildTypeCondition, businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { readSpecialArchives, type SpecialArchiveKey } from '@/database/special-archives'
import { buildDueVisitCondition } from '@/database/unsent'
import { getKindNamesWith, type RecordKind, recordKinds } from '@/records/kinds'
import { readFailedUploads } from '../failures'
import type { UploadKindName } from '../kinds'
import { findOutdatedRows } from '../prepare'
import { buildSupersededCondition } from '../stores/form-table'
import { getRecordStore } from '../stores/store'
import type { RowId, UploadRow } from '../types'

/** In the order in which the popup lists them. */
export const UPLOAD_ALL_KINDS = getKindNamesWith('amongAll').map((kind) => {
  const { name: choice, amongAll }: RecordKind = recordKinds[kind]
  return { kind, choice, title: choice, ...amongAll! }
})

export type UploadAllKind = (typeof UPLOAD_ALL_KINDS)[number]['kind']

/** The server needs a resident's archive before the special archives, and these before the visits, except for COPD. */
export const KINDS_IN_SENDING_ORDER = [...UPLOAD_ALL_KINDS]
  .sort((a, b) => a.turn - b.turn)
  .map(({ kind }) => kind)

export type WaitingRows = Record<UploadAllKind, UploadRow[]>

const WAITING_CONDITION = `uploadStatus = '未上传' AND ${notDeletedCondition()}`

/** Returns one archive per resident, because the server keeps only one. */
async function findWaitingArchives(): Promise<UploadRow[]> {
  const rows = await sqlModel<UploadRow>(
    `SELECT id, certNumId, lastTime FROM profile AS one
     WHERE ${WAITING_CONDITION} AND NOT ${buildSupersededCondition('profile', 'one')} ORDER BY id`,
  )
  const outdatedRows = findOutdatedRows(rows)
  return rows.filter((row) => !outdatedRows.has(row))
}

/** Returns all unsent visits of a resident, not only the latest one. */
const findWaitingVisits = ({ table, type }: RecordKind) =>
  sqlModel<UploadRow>(
    `SELECT id FROM ${table}
     WHERE ${buildTypeCondition(type)} AND ${WAITING_CONDITION} AND NOT ${buildDueVisitCondition(businessTables.followUp)} ORDER BY followupDate`,
  )

function readSpecialArchivesOfResidents(
  storedAs: SpecialArchiveKey,
  waitingArchives: readonly UploadRow[],
): UploadRow[] {
  const idNumbers = new Set(waitingArchives.map(({ certNumId }) => normalizeIdNumber(certNumId)))
  try {
    return readSpecialArchives(storedAs)
      .map((entry) => ({ ...entry, id: String(entry.certNumId) }))
      .filter(({ id }) => id && idNumbers.has(normalizeIdNumber(id)))
  } catch (error) {
    console.error('专档读取失败', error)
    return []
  }
}

export async function findWaitingRows(): Promise<WaitingRows> {
  const waitingArchives = await findWaitingArchives()
  const rowsByKind = UPLOAD_ALL_KINDS.map(async ({ kind }) => {
    const { storedAs }: RecordKind = recordKinds[kind]
    if (storedAs) return [kind, readSpecialArchivesOfResidents(storedAs, waitingArchives)]
    return [kind, kind === 'profile' ? waitingArchives : await findWaitingVisits(recordKinds[kind])]
  })
  return Object.fromEntries(await Promise.all(rowsByKind))
}

const countWaiting = (name: UploadKindName): Promise<number> =>
  getRecordStore(name)
    .countWaiting()
    .catch((error) => {
      console.error('未上传数据读取失败', error)
      return 0
    })

/**
 * Counts the records that "一键上传" leaves to their own lists: other kinds, special archives of residents whose archive
 * isn't waiting, and refused records whose reason the doctor has read.
 */
export async function countWaitingElsewhere(
  offeredRows: Partial<WaitingRows>,
): Promise<{ name: string; count: number }[]> {
  const unreadFailures = await readFailedUploads()
  const countsByKind = getKindNamesWith('upload').map(async (name) => {
    const kind: RecordKind = recordKinds[name]
    const offeredRowsOfKind = offeredRows[name as UploadAllKind]
    const areAllRowsOffered = offeredRowsOfKind !== undefined && !kind.storedAs
    const waitingCount = areAllRowsOffered ? 0 : (await countWaiting(name)) - (offeredRowsOfKind?.length ?? 0)
    const wasReasonRead = (id: RowId) =>
      !unreadFailures.some((one) => one.kind === name && String(one.id) === String(id))
    const refusedIds = await getRecordStore(name).findRefused()
    return { name: kind.name, count: waitingCount + refusedIds.filter(wasReasonRead).length }
  })
  return (await Promise.all(countsByKind)).filter(({ count }) => count > 0)
}
