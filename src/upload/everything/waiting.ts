/** The records that "一键上传" offers: of each kind those that were never sent since their last change. */
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { parseSpecialArchiveStorageRows } from '@/records/special-archives'
import { findOlder } from '../prepare'
import { supersededCondition } from '../stores/table-rows'
import type { StoredRow } from '../types'

/** In the order in which the doctor reads them. */
export const OFFERED = [
  { value: 1, kind: 'profile', title: '个人档案', choice: '个人档案' },
  { value: 2, kind: 'hypertension', title: '高血压随访', choice: '高血压随访' },
  { value: 3, kind: 'diabetes', title: '糖尿病随访', choice: '糖尿病随访' },
  { value: 4, kind: 'hypertensionArchive', title: '高血压档案', choice: '高血压专档' },
  { value: 5, kind: 'diabetesArchive', title: '糖尿病档案', choice: '糖尿病专档' },
] as const

export type OfferedKind = (typeof OFFERED)[number]['kind']

/** The server wants a resident's archive before the special ones, and those before the visits. */
export const SENDING_ORDER: readonly OfferedKind[] = [
  'profile',
  'hypertensionArchive',
  'hypertension',
  'diabetesArchive',
  'diabetes',
]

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

function waitingSpecialArchives(
  kind: 'hypertensionArchive' | 'diabetesArchive',
  archives: readonly StoredRow[],
): StoredRow[] {
  const { storedAs } = recordKinds[kind]
  const residents = new Set(archives.map(({ certNumId }) => String(certNumId).toUpperCase()))
  try {
    return parseSpecialArchiveStorageRows(platform.storage.get(storedAs), storedAs)
      .map((entry) => ({ ...entry, id: String(entry.certNumId) }))
      .filter(({ id }) => id && residents.has(id.toUpperCase()))
  } catch (error) {
    console.error('专档读取失败', error)
    return []
  }
}

export async function findWaiting(): Promise<Waiting> {
  const [profile, hypertension, diabetes] = await Promise.all([
    waitingArchives(),
    waitingVisits(recordKinds.hypertension.type),
    waitingVisits(recordKinds.diabetes.type),
  ])
  return {
    profile,
    hypertension,
    diabetes,
    hypertensionArchive: waitingSpecialArchives('hypertensionArchive', profile),
    diabetesArchive: waitingSpecialArchives('diabetesArchive', profile),
  }
}
