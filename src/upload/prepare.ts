/** Makes the records that are to be sent, and holds back what would do harm on the server. */
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import { FORM_LOST } from '@/database/recovery'
import type { ServerFinding } from './answers/on-server'
import { SUPERSEDED_REASON } from './stores/table-rows'
import type { FailedRow, SentRecord, StoredEntry, UploadKind, UploadRow } from './types'

const UNREADABLE = '记录的内容已损坏，无法上传'

function whyHeld({ row, form, refusal }: StoredEntry): string | undefined {
  if (!form) return UNREADABLE
  if (row.reason === FORM_LOST) return FORM_LOST
  return refusal
}

/** Rows of residents who have a newer one. Without an ID number nobody is known to be the same. */
export function findOutdatedRows(rows: readonly UploadRow[]): Set<UploadRow> {
  const newest = new Map<string, UploadRow>()
  const older = new Set<UploadRow>()
  const time = ({ lastTime }: UploadRow) => Number(lastTime) || 0
  for (const row of rows) {
    const certNumId = normalizeIdNumber(row.certNumId)
    if (!certNumId) continue
    const known = newest.get(certNumId)
    const isNewer = !known || time(row) > time(known)
    if (isNewer) newest.set(certNumId, row)
    if (known) older.add(isNewer ? known : row)
  }
  return older
}

/**
 * What is uploaded already and hasn't been changed since stays out of the way when several records go: the server may
 * have a colleague's correction by now, which the older version would undo. Who sends one alone means it.
 */
export function omitSentRows(
  entries: readonly StoredEntry[],
  findings: readonly ServerFinding[],
  isAlone: boolean,
): StoredEntry[] {
  const asked = new Map(findings.map((finding) => [finding.row.id, finding]))
  const isMeant = (row: UploadRow) => {
    const finding = asked.get(row.id)
    // What waited only until the server was asked has nothing new.
    return finding?.why === 'unnumbered' || (isAlone && (finding?.row ?? row).uploadStatus === '已上传')
  }
  return entries.filter(
    ({ row }) => row.uploadStatus !== '已上传' || !isBlank(row.serverData) || isMeant(row),
  )
}

function toRecord({ keyOf }: UploadKind, { row, form: stored = {} }: StoredEntry): SentRecord {
  // Without the identifier that the server gave it, a known record would become a second one there.
  const form = isBlank(stored.id) && !isBlank(row.itemId) ? { ...stored, id: String(row.itemId) } : stored
  const given = Object.fromEntries(Object.entries(row).filter(([, value]) => value))
  return {
    id: row.id,
    row,
    form,
    isNew: isBlank(form.id),
    serverIds: [row.itemId, form.id],
    key: keyOf({ ...form, ...given }),
  }
}

export function prepareRecords(
  kind: UploadKind,
  entries: readonly StoredEntry[],
  findings: readonly ServerFinding[],
): { records: SentRecord[]; held: FailedRow[] } {
  const unclear = new Map(findings.map(({ row, reason }) => [row.id, reason]))
  const reasons = new Map(entries.map((entry) => [entry.row, whyHeld(entry) ?? unclear.get(entry.row.id)]))
  const sound = entries.filter(({ row }) => !reasons.get(row))
  if (kind.onePerResident)
    for (const row of findOutdatedRows(sound.map(({ row }) => row))) reasons.set(row, SUPERSEDED_REASON)
  return {
    records: sound.filter(({ row }) => !reasons.get(row)).map((entry) => toRecord(kind, entry)),
    held: entries.flatMap(({ row }) => {
      const reason = reasons.get(row)
      return reason ? { row, reason } : []
    }),
  }
}
