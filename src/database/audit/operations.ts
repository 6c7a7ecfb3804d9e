/**
 * Database operations that add an entry to the audit log. If they write several records, the entry describes the first.
 */
import { addModel, delModel, editModel, findModel, sqlModel } from '../connection'
import { findFirstNonBlank } from '../journal/reader'
import type { DataRecord } from '../journal/snapshot'
import { escapeSqliteStringLiteral as quote } from '../literals'
import type { SqlParameters } from '../operations'
import { type AuditAction, type AuditEvent, recordAuditLog } from './log'

const RECORD_ID_COLUMNS = ['id', 'itemId', 'code']
const DESCRIPTION_COLUMNS = ['residentName', 'headResidentName', 'name', 'certNumId', 'infoNum', 'barcodeNum']

/** Tables with settings, reference data and the audit log itself. */
const UNAUDITED_TABLES = [
  'system_config',
  'audit_log',
  'blade_region',
  'tcm_category',
  'tcm_product',
  'tcm_village_doctor',
  'schema_version',
  'schema_migrations',
]
/**
 * A table in neither this list nor `UNAUDITED_TABLES` has its changes audited by default, but not
 * its queries.
 */
const TABLES_WITH_AUDITED_QUERIES = [
  'profile',
  'followUp',
  'familyFile',
  'personSign',
  'pushDatas',
  'chineseMedicine',
  'tcm_dietary_followup',
  'tcm_dietary',
]

export interface AuditOptions {
  /** Values for the question marks of the condition. */
  values?: SqlParameters
  /** The record before the change. If it is missing, it is read from the database. */
  oldRecord?: DataRecord
  /**
   * Like `recordDesc` and `detail`, replaces the value that would otherwise be derived. Undefined
   * keeps the derived one.
   */
  recordId?: string
  recordDesc?: string
  detail?: unknown
  /** Whether to write an audit entry. By default, `shouldAutoAudit` decides. */
  audit?: boolean
}

export const shouldAutoAudit = (table: string, action: AuditAction): boolean =>
  action === 'query'
    ? TABLES_WITH_AUDITED_QUERIES.includes(table)
    : table !== '' && !UNAUDITED_TABLES.includes(table)

/** Returns 42 for `id = 42`, and for `id = ?` with the value 42. */
function findIdInCondition(condition: string, values: SqlParameters): string | undefined {
  let valueIndex = 0
  const conditionWithValues = condition.replace(/\?/g, () => String(values[valueIndex++]))
  // The column name must stand at the start or after whitespace, so `certNumId = 5` doesn't match
  // by its ending. A condition without such an equality, for example `id > 3`, gives undefined.
  return /(?:^|\s)(?:id|itemId|code)\s*=\s*['"]?([^'"\s]+)/i.exec(conditionWithValues)?.[1]
}

/**
 * Takes the ID from the condition if the record has none, so an entry can name its row even if
 * that couldn't be read. A record with the `residentName` Li and the `infoNum` 7 is described as
 * `Li / 7`, one without any of these columns by an empty text.
 */
const describeRecord = (record: DataRecord = {}, condition = '', values: SqlParameters = []) => ({
  recordId: findFirstNonBlank([
    ...RECORD_ID_COLUMNS.map((column) => record[column]),
    findIdInCondition(condition, values),
  ]),
  recordDesc: DESCRIPTION_COLUMNS.map((column) => record[column])
    .filter(Boolean)
    .join(' / '),
})

/**
 * An empty condition leaves out WHERE. A failed read gives undefined instead of an error, so that
 * it doesn't prevent the write that follows.
 */
const readFirstRow = (
  table: string,
  where: string,
  values?: SqlParameters,
): Promise<DataRecord | undefined> =>
  sqlModel(`SELECT * FROM ${quote(table)}${where && ` WHERE ${where}`} LIMIT 1`, values).then(
    ([row]) => row,
    () => undefined,
  )

function recordEventIfAudited(options: AuditOptions, event: AuditEvent): void {
  // An explicit false suppresses the entry for every table, and true requests one even where the
  // default is not to audit.
  if (!(options.audit ?? shouldAutoAudit(event.tableName, event.actionType))) return
  const { recordId = event.recordId, recordDesc = event.recordDesc, detail = event.detail } = options
  // Isn't awaited, so callers get their result without waiting for the entry. The overrides must
  // follow the spread, or the values of the event would win.
  void recordAuditLog({ ...event, recordId, recordDesc, detail })
}

export async function addModelWithAudit(
  table: string,
  data: DataRecord | readonly DataRecord[],
  options: AuditOptions = {},
): Promise<number> {
  const addedCount = await addModel(table, data)
  // Treats a single record and a list alike. An empty list gives undefined, which `describeRecord`
  // replaces by an empty record.
  const [firstRecord] = [data].flat()
  recordEventIfAudited(options, {
    actionType: 'insert',
    tableName: table,
    ...describeRecord(firstRecord),
    newData: data,
  })
  return addedCount
}

export async function editModelWithAudit(
  table: string,
  where: string,
  data: DataRecord,
  options: AuditOptions = {},
): Promise<number> {
  // Must happen before the change: afterwards the row holds the new values and may no longer match
  // the condition. The query is skipped if the caller passes `oldRecord`.
  const { values, oldRecord: oldData = await readFirstRow(table, where, values) } = options
  const changedCount = await editModel(table, where, data, values)
  const description = describeRecord(oldData, where, values)
  recordEventIfAudited(options, {
    actionType: 'update',
    tableName: table,
    ...description,
    oldData,
    newData: data,
  })
  return changedCount
}

export async function delModelWithAudit(
  table: string,
  where = '',
  options: AuditOptions = {},
): Promise<number> {
  // After the deletion there would be no row left to read.
  const { values, oldRecord: oldData = await readFirstRow(table, where, values) } = options
  const deletedCount = await delModel(table, where, values)
  recordEventIfAudited(options, {
    actionType: 'delete',
    tableName: table,
    ...describeRecord(oldData, where, values),
    oldData,
  })
  return deletedCount
}

export async function findModelWithAudit(table: string, where = '', options: AuditOptions = {}) {
  const rows = await findModel(table, where, options.values)
  // By default, the detail shows the condition with its question marks, not the bound values.
  recordEventIfAudited(options, {
    actionType: 'query',
    tableName: table,
    detail: where ? `where: ${where}` : 'all',
  })
  return rows
}

/**
 * Records the deletion of rows by `softDeleteModel`. Call it before the deletion, because it reads the row as it is now.
 */
export async function recordSoftDeleteAudit(
  table: string,
  where: string,
  values: SqlParameters,
  newData: DataRecord,
  detail: unknown,
): Promise<void> {
  const oldData = await readFirstRow(table, where, values)
  const description = describeRecord(oldData, where, values)
  // Logged as a deletion although the row remains, with `newData` as its new state. This doesn't
  // ask `shouldAutoAudit`, and the caller waits for the entry.
  await recordAuditLog({ actionType: 'delete', tableName: table, ...description, oldData, newData, detail })
}
