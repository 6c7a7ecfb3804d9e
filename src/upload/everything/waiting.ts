/** The records that "一键上传" offers: of each kind those that were never sent since their last change. */
import { idNumberKey } from '@/common/id-card'
import { businessTables, ofType } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { readSpecialArchives, type SpecialArchiveKey } from '@/database/special-archives'
import { isAwaited } from '@/database/unsent'
import { kindsWith, type RecordKind, recordKinds } from '@/records/kinds'
import { failedUploads } from '../failures'
import type { UploadKindName } from '../kinds'
import { findOlder } from '../prepare'
import { storeOf } from '../stores/store'
import { supersededCondition } from '../stores/table-rows'
import type { RowId, StoredRow } from '../types'

/** In the order in which the doctor reads them. */
export const OFFERED = kindsWith('amongAll').map((kind) => {
  const { name: choice, amongAll }: RecordKind = recordKinds[kind]
  return { kind, choice, title: choice, ...amongAll! }
})

export type OfferedKind = (typeof OFFERED)[number]['kind']

/** The server wants a resident's archive before the special ones, and those before the visits, except for COPD. */
export const SENDING_ORDER = [...OFFERED].sort((a, b) => a.turn - b.turn).map(({ kind }) => kind)

export type Waiting = Record<OfferedKind, StoredRow[]>

const WAITING = `uploadStatus = '未上传' AND ${notDeletedCondition()}`

/** One a resident, as the server takes them. */
async function waitingArchives(): Promise<StoredRow[]> {
  const rows = await sqlModel<StoredRow>(
    `SELECT id, certNumId, lastTime FROM profile AS one
     WHERE ${WAITING} AND NOT ${supersededCondition('profile', 'one')} ORDER BY id`,
  )
  const older = findOlder(rows)
  return rows.filter((row) => !older.has(row))
}

/** Also earlier ones: who was visited twice since the last upload has two that the server doesn't know. */
const waitingVisits = ({ table, type }: RecordKind) =>
  sqlModel<StoredRow>(
    `SELECT id FROM ${table}
     WHERE ${ofType(type)} AND ${WAITING} AND NOT ${isAwaited(businessTables.followUp)} ORDER BY followupDate`,
  )

function waitingSpecialArchives(storedAs: SpecialArchiveKey, archives: readonly StoredRow[]): StoredRow[] {
  const residents = new Set(archives.map(({ certNumId }) => idNumberKey(certNumId)))
  try {
    return readSpecialArchives(storedAs)
      .map((entry) => ({ ...entry, id: String(entry.certNumId) }))
      .filter(({ id }) => id && residents.has(idNumberKey(id)))
  } catch (error) {
    console.error('专档读取失败', error)
    return []
  }
}

export async function findWaiting(): Promise<Waiting> {
  const profile = await waitingArchives()
  const found = OFFERED.map(async ({ kind }) => {
    const { storedAs }: RecordKind = recordKinds[kind]
    if (storedAs) return [kind, waitingSpecialArchives(storedAs, profile)]
    return [kind, kind === 'profile' ? profile : await waitingVisits(recordKinds[kind])]
  })
  return Object.fromEntries(await Promise.all(found))
}

const countWaiting = (name: UploadKindName): Promise<number> =>
  storeOf(name)
    .countWaiting()
    .catch((error) => {
      console.error('未上传数据读取失败', error)
      return 0
    })

/**
 * What only its own list sends: other kinds, special archives of residents whose archive doesn't wait, and what was
 * refused, once the doctor has read why.
 */
export async function findElsewhere(offered: Partial<Waiting>): Promise<{ name: string; count: number }[]> {
  const unread = await failedUploads()
  const found = kindsWith('upload').map(async (name) => {
    const kind: RecordKind = recordKinds[name]
    const here = offered[name as OfferedKind]
    const isWhole = here !== undefined && !kind.storedAs
    const waiting = isWhole ? 0 : (await countWaiting(name)) - (here?.length ?? 0)
    const isRead = (id: RowId) => !unread.some((one) => one.kind === name && String(one.id) === String(id))
    const refused = await storeOf(name).findRefused()
    return { name: kind.name, count: waiting + refused.filter(isRead).length }
  })
  return (await Promise.all(found)).filter(({ count }) => count > 0)
}
