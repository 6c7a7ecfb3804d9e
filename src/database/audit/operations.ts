/** Operations on records that leave an entry in the audit log. Of many records, the entry describes the first. */
import { addModel, delModel, editModel, findModel, sqlModel } from '../connection'
import { findFirstNonBlank } from '../journal/reader'
import type { DataRecord } from '../journal/snapshot'
import { escapeSqliteStringLiteral as quote } from '../literals'
import type { SqlParameters } from '../operations'
import { type AuditAction, type AuditEvent, recordAuditLog } from './log'

const ID_COLUMNS = ['id', 'itemId', 'code']
const DESCRIBING_COLUMNS = ['residentName', 'headResidentName', 'name', 'certNumId', 'infoNum', 'barcodeNum']

/** Settings and downloaded reference data. */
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
  /** Bound to the condition. */
  values?: SqlParameters
  /** Spares reading the record as it was before. */
  oldRecord?: DataRecord
  recordId?: string
  recordDesc?: string
  detail?: unknown
  /** Overrules what `shouldAutoAudit` says of the table. */
  audit?: boolean
}

export const shouldAutoAudit = (table: string, action: AuditAction): boolean =>
  action === 'query'
    ? TABLES_WITH_AUDITED_QUERIES.includes(table)
    : table !== '' && !UNAUDITED_TABLES.includes(table)

/** The 42 of `id = 42`, or of `id = ?` with that value. */
function findIdIn(condition: string, values: SqlParameters): string | undefined {
  let next = 0
  const text = condition.replace(/\?/g, () => String(values[next++]))
  return /(?:^|\s)(?:id|itemId|code)\s*=\s*['"]?([^'"\s]+)/i.exec(text)?.[1]
}

const describe = (record: DataRecord = {}, condition = '', values: SqlParameters = []) => ({
  recordId: findFirstNonBlank([...ID_COLUMNS.map((column) => record[column]), findIdIn(condition, values)]),
  recordDesc: DESCRIBING_COLUMNS.map((column) => record[column])
    .filter(Boolean)
    .join(' / '),
})

const readFirst = (table: string, where: string, values?: SqlParameters): Promise<DataRecord | undefined> =>
  sqlModel(`SELECT * FROM ${quote(table)}${where && ` WHERE ${where}`} LIMIT 1`, values).then(
    ([row]) => row,
    () => undefined,
  )

function audit(options: AuditOptions, event: AuditEvent): void {
  if (!(options.audit ?? shouldAutoAudit(event.tableName, event.actionType))) return
  const { recordId = event.recordId, recordDesc = event.recordDesc, detail = event.detail } = options
  void recordAuditLog({ ...event, recordId, recordDesc, detail })
}

export async function addModelWithAudit(
  table: string,
  data: DataRecord | readonly DataRecord[],
  options: AuditOptions = {},
): Promise<number> {
  const added = await addModel(table, data)
  const [first] = [data].flat()
  audit(options, { actionType: 'insert', tableName: table, ...describe(first), newData: data })
  return added
}

export async function editModelWithAudit(
  table: string,
  where: string,
  data: DataRecord,
  options: AuditOptions = {},
): Promise<number> {
  const { values, oldRecord: oldData = await readFirst(table, where, values) } = options
  const changed = await editModel(table, where, data, values)
  const described = describe(oldData, where, values)
  audit(options, { actionType: 'update', tableName: table, ...described, oldData, newData: data })
  return changed
}

export async function delModelWithAudit(
  table: string,
  where = '',
  options: AuditOptions = {},
): Promise<number> {
  const { values, oldRecord: oldData = await readFirst(table, where, values) } = options
  const deleted = await delModel(table, where, values)
  audit(options, { actionType: 'delete', tableName: table, ...describe(oldData, where, values), oldData })
  return deleted
}

export async function findModelWithAudit(table: string, where = '', options: AuditOptions = {}) {
  const rows = await findModel(table, where, options.values)
  audit(options, { actionType: 'query', tableName: table, detail: where ? `where: ${where}` : 'all' })
  return rows
}

/** Reads the rows as they are now, so it has to be called before the deletion. */
export async function recordSoftDeleteAudit(
  table: string,
  where: string,
  values: SqlParameters,
  newData: DataRecord,
  detail: unknown,
): Promise<void> {
  const oldData = await readFirst(table, where, values)
  const described = describe(oldData, where, values)
  await recordAuditLog({ actionType: 'delete', tableName: table, ...described, oldData, newData, detail })
}
