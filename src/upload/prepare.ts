/** Prepares records for the upload, and holds back those that would damage data on the server. */
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import { FORM_LOST_REASON } from '@/database/recovery'
import type { ServerFinding } from './results/server-findings'
import { SUPERSEDED_REASON } from './stores/form-table'
import type { FailedRow, SentRecord, StoredEntry, UploadKind, UploadRow } from './types'

const DAMAGED_RECORD_REASON = '记录的内容已损坏，无法上传'

function getHoldBackReason({ row, form, refusal }: StoredEntry): string | undefined {
  if (!form) return DAMAGED_RECORD_REASON
  if (row.reason === FORM_LOST_REASON) return FORM_LOST_REASON
  return refusal
}

/** Finds rows whose resident has a newer row. Skips rows without an ID number, which belong to no known resident. */
export function findOutdatedRows(rows: readonly UploadRow[]): Set<UploadRow> {
  const newestRows = new Map<string, UploadRow>()
  const outdatedRows = new Set<UploadRow>()
  const getChangeTime = ({ lastTime }: UploadRow) => Number(lastTime) || 0
  for (const row of rows) {
    const certNumId = normalizeIdNumber(row.certNumId)
    if (!certNumId) continue
    const newestRow = newestRows.get(certNumId)
    const isNewer = !newestRow || getChangeTime(row) > getChangeTime(newestRow)
    if (isNewer) newestRows.set(certNumId, row)
    if (newestRow) outdatedRows.add(isNewer ? newestRow : row)
  }
  return outdatedRows
}

/**
 * If several rows are selected, skips those that are uploaded and unchanged: a colleague may have corrected them on the
 * server, and another upload would overwrite that. A row that the doctor selects alone is sent again.
 */
export function omitUploadedRows(
  entries: readonly StoredEntry[],
  findings: readonly ServerFinding[],
  isSingleRecord: boolean,
): StoredEntry[] {
  const findingsById = new Map(findings.map((finding) => [finding.row.id, finding]))
  const shouldResend = (row: UploadRow) => {
    const finding = findingsById.get(row.id)
    // Uses the status from before the check on the server. A row that counts as uploaded only since that check has
    // nothing to send.
    return (
      finding?.why === 'unnumbered' || (isSingleRecord && (finding?.row ?? row).uploadStatus === '已上传')
    )
  }
  return entries.filter(
    ({ row }) => row.uploadStatus !== '已上传' || !isBlank(row.serverData) || shouldResend(row),
  )
}

function toSentRecord({ keyOf }: UploadKind, { row, form: storedForm = {} }: StoredEntry): SentRecord {
  // Without the server's identifier, the upload would create a duplicate.
  const form =
    isBlank(storedForm.id) && !isBlank(row.itemId) ? { ...storedForm, id: String(row.itemId) } : storedForm
  const filledColumns = Object.fromEntries(Object.entries(row).filter(([, value]) => value))
  return {
    id: row.id,
    row,
    form,
    isNew: isBlank(form.id),
    serverIds: [row.itemId, form.id],
    key: keyOf({ ...form, ...filledColumns }),
  }
}

export function prepareRecords(
  kind: UploadKind,
  entries: readonly StoredEntry[],
  findings: readonly ServerFinding[],
): { records: SentRecord[]; heldBackRows: FailedRow[] } {
  const doubtReasons = new Map(findings.map(({ row, reason }) => [row.id, reason]))
  const holdBackReasons = new Map(
    entries.map((entry) => [entry.row, getHoldBackReason(entry) ?? doubtReasons.get(entry.row.id)]),
  )
  const sendableEntries = entries.filter(({ row }) => !holdBackReasons.get(row))
  if (kind.onePerResident)
    for (const row of findOutdatedRows(sendableEntries.map(({ row }) => row)))
      holdBackReasons.set(row, SUPERSEDED_REASON)
  return {
    records: sendableEntries
      .filter(({ row }) => !holdBackReasons.get(row))
      .map((entry) => toSentRecord(kind, entry)),
    heldBackRows: entries.flatMap(({ row }) => {
      const reason = holdBackReasons.get(row)
      return reason ? { row, reason } : []
    }),
  }
}
