/**
 * Uploads replace whole records on the server. So doubtful rows are first merged with the server's version, which may
 * contain a colleague's changes.
 */
import { joinNames } from '@/common/text'
import { isBlank } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { DOUBT_REASONS, releaseDoubtfulRows } from '@/sync/doubt-reasons'
import { toServerRow } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import type { SyncedTable } from '@/sync/merge/types'
import { findRowsWithSharedId, releaseServerIds } from '../stores/form-table'
import type { RowId, UploadKind, UploadOptions } from '../types'
import { toFailedRecord } from './outcome'
import { compareWithServer, type ServerFinding } from './server-findings'

/** Returns a reason if the row still has to be held back. */
async function mergeServerRecord(
  entry: SyncedTable,
  kind: UploadKind,
  type: number | undefined,
  { row: { id }, found }: ServerFinding,
): Promise<string | undefined> {
  if (!found) return undefined
  const serverRow = toServerRow(entry.table, found, type)
  const rowsWithServerId = [{ id, itemId: serverRow.itemId }]
  if (kind.onePerResident) await runInTransaction((tx) => releaseServerIds(tx, entry.table, rowsWithServerId))
  else if ((await findRowsWithSharedId(entry, type, rowsWithServerId)).length) return DOUBT_REASONS.another
  await mergeRequestedRecords(entry, [{ record: serverRow, rows: [{ id: Number(id) }] }])
}

/** Whether the doctor has changed the row. Uploading an unchanged one could only overwrite a colleague's corrections. */
const hasUnsentEdit = ({ why, row }: ServerFinding) =>
  why !== 'unnumbered' && !row.isTurnedBack && (row.uploadStatus !== '已上传' || !isBlank(row.serverData))

const MAX_LISTED_NAMES = 5

/** Asks whether to send records despite the reasons to hold them back. Lists the residents by reason. */
function confirmUpload(heldBackFindings: readonly ServerFinding[]): Promise<boolean> {
  const namesByReason = new Map<string, Map<string, string>>()
  for (const { row, reason = '' } of heldBackFindings) {
    const { certNumId, residentName } = toFailedRecord({ row, reason })
    namesByReason.set(
      reason,
      (namesByReason.get(reason) ?? new Map()).set(certNumId || residentName, residentName),
    )
  }
  const content = [
    ...[...namesByReason].map(
      ([reason, names]) => `${joinNames([...names.values()], MAX_LISTED_NAMES)}：${reason}。`,
    ),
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

/** Merges doubtful rows with the server's versions. If a finding has a `reason`, its row has to be held back. */
export async function checkDoubtfulRows(
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
  options: UploadOptions,
): Promise<ServerFinding[]> {
  const { table, type }: RecordKind = recordKinds[name]
  const entry = table && businessTables[table]
  if (!entry?.keepsServerData) return []
  const findings = await compareWithServer(entry, name, kind, ids, options)
  for (const finding of findings) finding.reason ??= await mergeServerRecord(entry, kind, type, finding)

  // The doctor knows the reason from the last upload or, for missing rows of some kinds, from the synchronisation.
  const wasReasonShown = ({ why, row, reason }: ServerFinding) =>
    reason && (reason === row.reason || (why === 'missed' && typeof kind.ifUnanswered !== 'object'))
  const isSelectedAlone = ids.length === 1 && !options.isEverything
  const findingsToConfirm = findings.filter(
    (finding) => wasReasonShown(finding) && (hasUnsentEdit(finding) || isSelectedAlone),
  )
  if (findingsToConfirm.length && !options.silent && (await confirmUpload(findingsToConfirm)))
    for (const finding of findingsToConfirm) {
      await mergeServerRecord(entry, kind, type, finding)
      finding.reason = undefined
    }
  const resolvedFindings = findings.filter(({ reason }) => !reason)
  await releaseDoubtfulRows(
    entry.table,
    resolvedFindings.map(({ row }) => Number(row.id)),
  )
  return findings
}
