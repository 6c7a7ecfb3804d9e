/**
 * The server replaces whole records. What it may hold otherwise than this device knows is asked for before it is sent,
 * and joined.
 */
import { joinNames } from '@/common/text'
import { isBlank } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { DOUBT_REASONS, releaseDoubtfulRows } from '@/sync/doubts'
import { toServerRow } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import type { SyncedTable } from '@/sync/merge/types'
import { findRowsWithSharedId, releaseIdentifiers } from '../stores/table-rows'
import type { RowId, UploadKind, UploadOptions } from '../types'
import { findOnServer, type ServerFinding } from './on-server'
import { toFailedRecord } from './outcome'

/** Answers why the row has to wait all the same. */
async function join(
  entry: SyncedTable,
  kind: UploadKind,
  type: number | undefined,
  { row: { id }, found }: ServerFinding,
): Promise<string | undefined> {
  if (!found) return undefined
  const record = toServerRow(entry.table, found, type)
  const named = [{ id, itemId: record.itemId }]
  if (kind.onePerResident) await runInTransaction((tx) => releaseIdentifiers(tx, entry.table, named))
  else if ((await findRowsWithSharedId(entry, type, named)).length) return DOUBT_REASONS.another
  await mergeRequestedRecords(entry, [{ record, rows: [{ id: Number(id) }] }])
}

/**
 * Whether the doctor has something new to send. For other records the question would return each evening, until all of
 * them go over what colleagues have corrected.
 */
const isEdited = ({ why, row }: ServerFinding) =>
  why !== 'unnumbered' && !row.isTurnedBack && (row.uploadStatus !== '已上传' || !isBlank(row.serverData))

const MOST_NAMED = 5

/** Who was told already why a record waits, and still wants it sent, knows more than this device can. */
function insists(waiting: readonly ServerFinding[]): Promise<boolean> {
  const people = new Map<string, Map<string, string>>()
  for (const { row, reason = '' } of waiting) {
    const { certNumId, residentName } = toFailedRecord({ row, reason })
    people.set(reason, (people.get(reason) ?? new Map()).set(certNumId || residentName, residentName))
  }
  const content = [
    ...[...people].map(([reason, whose]) => `${joinNames([...whose.values()], MOST_NAMED)}：${reason}。`),
    '仍要上传的话，服务器上可能出现重复的记录，或丢失同事的更正。',
  ].join('\n')
  return platform.feedback.ask({
    title: '提示',
    content,
    confirm: '仍要上传',
    cancel: '暂不上传',
    destroys: true,
  })
}

/** Lays what the server has over the rows that may stand there otherwise than this device knows. */
export async function checkDoubtfulRows(
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  options: UploadOptions,
): Promise<ServerFinding[]> {
  const { table, type }: RecordKind = recordKinds[name]
  const entry = table && businessTables[table]
  if (!entry?.keepsServerData) return []
  const findings = await findOnServer(entry, name, kind, ids, options)
  for (const finding of findings) finding.reason ??= await join(entry, kind, type, finding)

  // What a synchronisation missed, the doctor has read after that.
  const isTold = ({ why, row, reason }: ServerFinding) =>
    reason && (reason === row.reason || (why === 'missed' && typeof kind.ifUnanswered !== 'object'))
  const isChosen = ids.length === 1 && !options.isEverything
  const told = findings.filter((finding) => isTold(finding) && (isEdited(finding) || isChosen))
  if (told.length && !options.silent && (await insists(told)))
    for (const finding of told) {
      await join(entry, kind, type, finding)
      finding.reason = undefined
    }
  const settled = findings.filter(({ reason }) => !reason)
  await releaseDoubtfulRows(
    entry.table,
    settled.map(({ row }) => Number(row.id)),
  )
  return findings
}
