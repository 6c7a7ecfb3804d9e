/** Asks the server about records that it never answered for, because it would take a second upload for another one. */
import { pullSuifangData } from '@/api/endpoints'
import { isBlank, isRecord } from '@/common/values'
import { IN_LIST, inBatches } from '@/database/batches'
import { type BusinessTableName, businessTables } from '@/database/business-tables'
import { editRow, findModel } from '@/database/connection'
import { joinRecords } from '@/records/join'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { fromServer } from '@/records/server-names'
import { isPicture, readRecord, type StoredRecord } from '@/records/stored'
import { isSame } from '@/records/versions'
import { toColumns } from '@/sync/download/to-rows'
import { formatLocalSyncDateKey } from '@/sync/merge/keys'
import {
  type Attempt,
  expectAnswers,
  forgetUnanswered,
  isSentAs,
  UNTIL_SYNCHRONISED,
  unansweredAttempts,
} from '@/sync/unanswered'
import { findSharing } from '../stores/table-rows'
import type { LatestRecord, RowId, SentRecord, StoredRow, UploadKind } from '../types'

const REQUESTS_AT_ONCE = 5

type Finding = { found: Columns } | { reason: string } | 'not there'

type Columns = ReturnType<typeof toColumns>

/**
 * The server replaces the whole record, so what it has to add belongs into the one that is sent again, like what it
 * calls a drug: one without its number there would be one more.
 */
function complete(form: StoredRecord, latest: StoredRecord, sent: StoredRecord, given: StoredRecord) {
  // What differs may be a colleague's, though all that was compared is the same.
  const earlier = Object.keys(latest).filter((field) => field in given || isSame(latest[field], sent[field]))
  return joinRecords(form, latest, [Object.fromEntries(earlier.map((field) => [field, sent[field]]))])
}

async function lookFor(
  kind: RecordKindName,
  table: BusinessTableName,
  { takeOver }: UploadKind,
  { name, byDay }: LatestRecord,
  attempt: Attempt & { form: StoredRecord },
): Promise<Finding> {
  const { sent } = attempt
  const parts = await pullSuifangData({ certNumIds: [sent.certNumId] }, { silent: true })
  if (!Array.isArray(parts)) return { reason: UNTIL_SYNCHRONISED.unclear }
  const received = parts.map((part) => part?.body?.[name]).find(isRecord)
  if (!received) return 'not there'
  const latest = fromServer(kind, received)
  if (byDay) {
    const day = formatLocalSyncDateKey(sent.followupDate)
    const latestDay = formatLocalSyncDateKey(latest.followupDate)
    if (latestDay < day) return 'not there'
    // The server shows no earlier ones.
    if (latestDay > day) return { reason: UNTIL_SYNCHRONISED.unclear }
  }
  if (!latest.id || !isSentAs(attempt, latest)) return { reason: UNTIL_SYNCHRONISED.another }
  const given = takeOver(latest, { form: sent }, true)
  const columns = toColumns(table, complete(attempt.form, latest, sent, given))
  return { found: { ...columns, itemId: String(latest.id), serverData: JSON.stringify(latest) } }
}

/**
 * Gives those of the rows that the server holds its identifier. Answers the reasons for which others have to wait
 * for a synchronisation.
 */
export async function settleLostAnswers(
  name: RecordKindName,
  kind: UploadKind,
  ids: readonly RowId[],
): Promise<Map<RowId, string>> {
  const { ifUnanswered, onePerResident } = kind
  const { table, type }: RecordKind = recordKinds[name]
  const reasons = new Map<RowId, string>()
  if (!table || ifUnanswered === 'send-again') return reasons
  const attempts = unansweredAttempts(table).filter(({ id }) => ids.includes(id))
  if (!attempts.length) return reasons

  const rows = await findModel<StoredRow>(table, `id ${IN_LIST}`, [attempts.map(({ id }) => id)])
  const nameless = attempts.flatMap((attempt) => {
    const row = rows.find(({ id }) => id === attempt.id)
    const form = readRecord(row?.data)
    if (!row || !form || !isBlank(row.itemId) || !isBlank(form.id)) return []
    const { certNumId, followupDate } = row
    return { ...attempt, form, sent: { certNumId, followupDate, ...attempt.sent } }
  })
  if (typeof ifUnanswered !== 'object') {
    return new Map(nameless.map(({ id }) => [id, UNTIL_SYNCHRONISED.unclear]))
  }
  for await (const batch of inBatches(nameless, REQUESTS_AT_ONCE)) {
    const findings = await Promise.all(
      batch.map((attempt) => lookFor(name, table, kind, ifUnanswered, attempt)),
    )
    for (const [i, { id }] of batch.entries()) {
      const finding = findings[i]!
      if (finding === 'not there') await forgetUnanswered(table, [id])
      else if ('reason' in finding) reasons.set(id, finding.reason)
      else if (
        !onePerResident &&
        (await findSharing(businessTables[table], type, [{ id, itemId: finding.found.itemId }])).length
      ) {
        reasons.set(id, UNTIL_SYNCHRONISED.another)
      } else await editRow(table, id, finding.found)
    }
  }
  return reasons
}

/** They are in doubt until the server has answered. Answers how to forget that they were sent. */
export async function rememberAttempts(
  name: RecordKindName,
  { fields = [] }: UploadKind,
  records: readonly SentRecord[],
): Promise<() => Promise<void>> {
  const { table }: RecordKind = recordKinds[name]
  if (!table || !businessTables[table].keepsServerData) return async () => {}
  const attempts = records.map(({ id, row: { certNumId, followupDate }, form }): Attempt => {
    const sent = Object.entries({ certNumId, followupDate, ...form }).filter(([, value]) => !isPicture(value))
    return { id: Number(id), kind: name, fields, sent: Object.fromEntries(sent) }
  })
  return expectAnswers(table, attempts)
}
