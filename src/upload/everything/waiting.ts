/** The records that "一键上传" offers: of each kind those that were never sent since their last change. */
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { readSpecialArchives, type SpecialArchiveKey } from '@/records/special-archives'
import { copdArchiveAmongAll } from '../kinds/special-archives'
import { findOlder } from '../prepare'
import { supersededCondition } from '../stores/table-rows'
import type { StoredRow, UploadKind } from '../types'

/** In the order in which the doctor reads them. */
export const OFFERED = [
  { value: 1, kind: 'profile', title: '个人档案', choice: '个人档案' },
  { value: 2, kind: 'hypertension', title: '高血压随访', choice: '高血压随访' },
  { value: 3, kind: 'diabetes', title: '糖尿病随访', choice: '糖尿病随访' },
  { value: 6, kind: 'copd', title: '慢阻肺随访', choice: '慢阻肺随访' },
  { value: 4, kind: 'hypertensionArchive', title: '高血压档案', choice: '高血压专档' },
  { value: 5, kind: 'diabetesArchive', title: '糖尿病档案', choice: '糖尿病专档' },
  { value: 7, kind: 'copdArchive', title: '慢阻肺专档', choice: '慢阻肺专档' },
] as const

export type OfferedKind = (typeof OFFERED)[number]['kind']

/** The server wants a resident's archive before the special ones, and those before the visits, except for COPD. */
export const SENDING_ORDER: readonly OfferedKind[] = [
  'profile',
  'hypertensionArchive',
  'hypertension',
  'diabetesArchive',
  'diabetes',
  'copd',
  'copdArchive',
]

/** What goes in another form than from its own list. */
export const SENT_OTHERWISE: Partial<Record<OfferedKind, Partial<UploadKind>>> = {
  copdArchive: copdArchiveAmongAll,
}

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
const waitingVisits = (type: number) =>
  sqlModel<StoredRow>(`SELECT id FROM followUp WHERE type = ? AND ${WAITING} ORDER BY followupDate`, [type])

function waitingSpecialArchives(storedAs: SpecialArchiveKey, archives: readonly StoredRow[]): StoredRow[] {
  const residents = new Set(archives.map(({ certNumId }) => String(certNumId).toUpperCase()))
  try {
    return readSpecialArchives(storedAs)
      .map((entry) => ({ ...entry, id: String(entry.certNumId) }))
      .filter(({ id }) => id && residents.has(id.toUpperCase()))
  } catch (error) {
    console.error('专档读取失败', error)
    return []
  }
}

export async function findWaiting(): Promise<Waiting> {
  const profile = await waitingArchives()
  const found = OFFERED.map(async ({ kind }) => {
    const { storedAs, type }: RecordKind = recordKinds[kind]
    if (storedAs) return [kind, waitingSpecialArchives(storedAs, profile)]
    return [kind, type === undefined ? profile : await waitingVisits(type)]
  })
  return Object.fromEntries(await Promise.all(found))
}
