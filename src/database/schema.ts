/**
 * The tables of the local database, with their columns in order. Existing databases get a new column at their next
 * start. No column is ever removed or changes its type.
 */

export type ColumnType = 'number' | 'text' | 'date'

/**
 * Constraints of one column, which the builders in `table-sql.ts` turn into SQL.
 * `buildCreateTableSql` applies them when a table is created, while a column added later by
 * `buildAddColumnType` gets no `notNull` or `unique`.
 */
export interface ColumnRules {
  type: ColumnType
  /**
   * If several columns of a table set this, they form one combined key, written as a separate
   * clause at the end of the table definition.
   */
  primaryKey?: boolean
  /**
   * Takes effect only for type `number`, where the column becomes `INTEGER PRIMARY KEY
   * AUTOINCREMENT` in place of its normal SQL type.
   */
  autoIncrement?: boolean
  notNull?: boolean
  unique?: boolean
  /**
   * `null` means the same as no default: neither builder writes a `DEFAULT` clause for it.
   */
  default?: string | number | boolean | null
}

/**
 * The short form `'text'` means the same as `{ type: 'text' }`, a column without constraints.
 */
export type ColumnDefinition = ColumnType | ColumnRules
export type ColumnDefinitions = Readonly<Record<string, ColumnDefinition>>

/**
 * The first call fixes the type and the second takes the names, so that TypeScript infers each
 * name as a literal. `Object.fromEntries` would widen the keys to `string`; the cast restores
 * them, and `ColumnOf` depends on that. The columns keep the order of the arguments.
 */
export const createColumnFactory =
  <T extends string>(type: T) =>
  <Name extends string>(...names: Name[]) =>
    Object.fromEntries(names.map((name) => [name, type])) as Record<Name, T>

/** `text('a', 'b')` returns the columns `{ a: 'text', b: 'text' }`. */
const text = createColumnFactory('text')
/**
 * TypeScript keeps the names of values and types apart, so this constant doesn't hide the type
 * `number`.
 */
const number = createColumnFactory('number')

/**
 * Becomes `INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL UNIQUE`. Because of AUTOINCREMENT, SQLite
 * records the highest ID of the table in `sqlite_sequence`, where `reserveRowIds` reads it, and
 * doesn't reuse the IDs of removed rows. `as const` keeps `autoIncrement: true` as a literal, by
 * which `StoredValue` recognises a column that is never null.
 */
const rowIdColumn = {
  type: 'number',
  primaryKey: true,
  unique: true,
  autoIncrement: true,
  notNull: true,
} as const
/**
 * Differs from `rowIdColumn` only by the missing `NOT NULL`. Stored IDs still aren't null, because
 * SQLite assigns a number when null is inserted into an integer primary key.
 */
const nullableRowIdColumn = { ...rowIdColumn, notNull: false } as const
/**
 * `notNull` matters here: SQLite accepts null in a primary key that isn't an integer key. For
 * `system_config`, this key is also what makes `REPLACE INTO` overwrite the row of a setting
 * instead of adding a second one.
 */
const textKeyColumn = { type: 'text', primaryKey: true, notNull: true } as const

/**
 * `softDeleteModel` writes these three together: the mark, the time, and the deletion note as
 * JSON, or an empty text without a note. `notDeletedCondition` tests `IS NOT 1`, so a row with
 * null in `is_deleted` counts as present, just like one with 0.
 */
const softDeleteColumns = {
  is_deleted: { type: 'number', default: 0 },
  delete_time: 'number',
  log_data: 'text',
} as const

/**
 * `data` is the whole record. `serverData` is the server's version, stored only while it differs. `digest` is the hash
 * of the downloaded record, to skip unchanged ones.
 */
const recordColumns = { digest: 'number', data: 'text', serverData: 'text' } as const

/** Returns two columns for each question: the answer and its score. */
const createAnswerColumns = <Item extends string>(...items: Item[]) =>
  Object.fromEntries(
    items.flatMap((item) => [
      [`${item}Result`, 'text'],
      [`${item}Score`, 'number'],
    ]),
  ) as Record<`${Item}Result`, 'text'> & Record<`${Item}Score`, 'number'>

/**
 * The order of the spreads is the order of the columns in a new table, which matters to an INSERT
 * that names no columns. If a name appeared twice in a table, it would keep its first position but
 * take its last definition. In `chineseMedicine` the numeric row ID is `appId`, and `id` is a text
 * column. `satisfies` checks every definition without widening it, so the types below can still
 * derive the exact table and column names. With a plain type annotation, `TableName` would be just
 * `string`.
 */
export const databaseSchema = {
  profile: {
    id: rowIdColumn,
    ...number('itemId'),
    ...text('infoNum', 'residentName', 'certNumId', 'barcodeNum', 'uploadStatus', 'reason'),
    ...number('syncOrphanRevertedToNotUploadedAt'),
    ...softDeleteColumns,
    ...text('compeleteRate'),
    ...number('lastTime'),
    ...text('divisionId', 'specPopClass'),
    ...recordColumns,
  },
  followUp: {
    id: rowIdColumn,
    ...number('itemId'),
    ...text('residentName', 'certNumId'),
    ...number('followupDate', 'nextFlupDate', 'lastTime'),
    ...text('compeleteRate', 'uploadStatus', 'reason'),
    ...number('syncOrphanRevertedToNotUploadedAt'),
    ...softDeleteColumns,
    ...number('type'),
    ...text('divisionId'),
    ...recordColumns,
  },
  commonFollowUp: {
    id: rowIdColumn,
    ...text('itemId', 'residentId', 'residentName', 'certNumId', 'visitId', 'followupType', 'followupMeth'),
    ...number('followupDate', 'followupDatePlan', 'nextFlupDate'),
    ...text('visitNotReason', 'followupOrgId', 'orgName', 'doctorCode', 'doctorName', 'symptom'),
    ...text('symptomOther', 'hbpFlag', 'diabetesFlag', 'smoke'),
    ...number('dailySmokNum', 'firstSmokAge'),
    ...text('nowStopSmok', 'drink', 'drinkType'),
    ...number('drinkDaily', 'drinkYear'),
    ...text('exerciseFreq'),
    ...number('exerciseTime', 'weight', 'targetWeight', 'height', 'bmi', 'targetBmi', 'waistline'),
    ...text('mentalState', 'obeyDoctor', 'flupClass', 'followupStatus', 'riskLevel', 'followupReferral'),
    ...text('refHospital', 'refDep', 'refReason', 'visitEffect', 'divisionId', 'uploadStatus'),
    ...number('lastTime'),
    ...text('compeleteRate', 'reason'),
    ...number('syncOrphanRevertedToNotUploadedAt'),
    ...softDeleteColumns,
    ...recordColumns,
  },
  familyFile: {
    id: rowIdColumn,
    ...text('itemId', 'headResidentName', 'headCertNum', 'houseNum', 'familyMembers', 'assesDoc'),
    ...text('detailAddr', 'familyPhone', 'divisionId', 'signingStatus'),
    ...number('signingTime'),
    ...text('signFlag'),
    ...number('createDate'),
    ...text('uploadStatus', 'reason'),
    ...number('syncOrphanRevertedToNotUploadedAt'),
    ...softDeleteColumns,
    ...recordColumns,
  },
  personSign: {
    id: rowIdColumn,
    ...text('itemId', 'residentName', 'certNumId', 'contractDocId', 'divisionId'),
    ...number('signaTime', 'validTermYear'),
    ...text('uploadStatus'),
    ...number('lastTime'),
    ...text('reason'),
    ...softDeleteColumns,
    ...text('residentType'),
    ...recordColumns,
  },
  pushDatas: {
    id: nullableRowIdColumn,
    ...number('hx'),
    ...text('examDate', 'certNumId', 'residentName', 'barcodeNum', 'sex', 'age', 'infoNum', 'reason'),
    ...text('statusName'),
    ...number('examDateTamp'),
    ...softDeleteColumns,
    ...text('comData', 'oldElderData', 'lifeData', 'peData', 'treatmentData', 'healthy', 'healthEvaluation'),
  },
  chineseMedicine: {
    appId: nullableRowIdColumn,
    ...text('id'),
    ...number('hx'),
    ...text('barcodeNum', 'certNumId', 'residentName', 'assesTime', 'sex', 'age', 'height', 'weight'),
    ...text('waistline', 'assesDoc', 'assesDocId'),
    ...createAnswerColumns(
      'energy',
      'fatigue',
      'shortness',
      'weak',
      'unhappy',
      'tension',
      'animation',
      'easyScare',
    ),
    ...createAnswerColumns(
      'weight',
      'eyes',
      'motion',
      'waist',
      'frigid',
      'colds',
      'rhinobyon',
      'snore',
      'drugallergy',
    ),
    ...createAnswerColumns(
      'urticaria',
      'bruising',
      'grasp',
      'orald',
      'numbness',
      'hairoil',
      'complexion',
      'eczema',
    ),
    ...createAnswerColumns('oraldry', 'bitter', 'abdomen', 'cool', 'excrement', 'drystool', 'fur', 'vein'),
    ...text('bodyType', 'reason', 'statusName'),
    ...number('examDateTamp'),
    ...softDeleteColumns,
    ...text('visit', 'tongue', 'coatedTongue', 'smell', 'asking', 'pulseTaking'),
    ...text('healthineseMedicineResultList'),
  },
  blade_region: {
    code: textKeyColumn,
    ...text('parent_code', 'ancestors', 'name', 'province_code', 'province_name', 'city_code', 'city_name'),
    ...text('district_code', 'district_name', 'town_code', 'town_name', 'village_code', 'village_name'),
    ...number('region_level', 'sort'),
    ...text('remark'),
  },
  tcm_dietary: {
    id: rowIdColumn,
    ...text('itemId', 'data', 'diseaseType', 'diseaseName', 'symptom', 'subSymptom', 'content', 'dose'),
    ...text('times', 'memo'),
    ...number('createTime', 'updateTime'),
  },
  tcm_dietary_followup: {
    id: rowIdColumn,
    ...text('itemId', 'residentName', 'certNumId'),
    ...number('visitDate'),
    ...text('phone', 'address', 'doctorName', 'doctorId', 'tcmSetId', 'tcmData', 'populationClass'),
    ...text('uploadStatus', 'order_ids'),
    ...number('is_deleted', 'createTime', 'updateTime'),
    ...text('data', 'order_details', 'order_attempt'),
  },
  tcm_category: {
    id: { type: 'number', primaryKey: true },
    ...text('cate_name'),
    ...number('pid'),
    ...text('pic', 'big_pic'),
    ...number('sort', 'is_show'),
    ...text('add_time', 'diseaseType', 'diseaseName'),
  },
  tcm_product: {
    id: { type: 'number', primaryKey: true },
    ...text('store_name'),
    ...number('cate_id', 'price', 'stock'),
    ...text('image', 'description', 'cate_name'),
    ...number('is_show', 'add_time'),
    ...text('unique_code'),
  },
  tcm_village_doctor: {
    id: { type: 'number', primaryKey: true, autoIncrement: true, notNull: true },
    doctor_id: { type: 'text', unique: true },
    ...text('uid', 'name', 'phone', 'work_time', 'status'),
    ...number('is_bound', 'create_time', 'update_time'),
  },
  system_config: {
    config_key: textKeyColumn,
    ...text('config_value'),
    ...number('update_time'),
  },
  userBehaviorLog: {
    id: nullableRowIdColumn,
    ...text('module', 'action'),
    ...number('duration'),
    ...text('data', 'account', 'device_info'),
  },
  dataOperationLog: {
    id: nullableRowIdColumn,
    ...text('table_name', 'action_type', 'record_id', 'data_snapshot', 'create_time', 'account'),
    ...text('app_version_name', 'app_version_code'),
  },
  requestLog: {
    id: nullableRowIdColumn,
    ...text('time', 'url', 'method'),
    ...number('status', 'duration'),
    ...text('resData', 'authInfo'),
  },
  systemErrorLog: {
    id: nullableRowIdColumn,
    ...text('error_type', 'error_message', 'stack_trace', 'page_route', 'device_info', 'create_time'),
  },
} satisfies Record<string, ColumnDefinitions>

/** Throws if the schema has no such table. */
export function getColumnDefinitions(table: string): ColumnDefinitions {
  // Searches the schema's own entries instead of indexing with `table`, so an inherited name such
  // as `constructor` counts as unknown, too. The type argument widens the tables to one common
  // type, since each has different columns.
  const columns = Object.entries<ColumnDefinitions>(databaseSchema).find(([name]) => name === table)?.[1]
  if (!columns) throw new Error('请定义model')
  return columns
}

/**
 * The types from here on are derived from the schema, so a new table or column needs no second
 * declaration.
 */
type DatabaseSchema = typeof databaseSchema
export type TableName = keyof DatabaseSchema
/**
 * For example, `ColumnOf<'system_config'>` is `'config_key' | 'config_value' | 'update_time'`.
 * While `Table` is still generic, `& string` assures the compiler that a column name can be used
 * as text.
 */
export type ColumnOf<Table extends TableName> = keyof DatabaseSchema[Table] & string

/** Number columns can hold text, too: long identifiers, or an empty text for a missing date. */
type StoredValue<C> = C extends { autoIncrement: true }
  ? number
  : C extends 'text' | { type: 'text' }
    ? string | null
    : number | string | null

/**
 * The type of a complete row. In `profile`, `id` is `number`, `residentName` is `string | null`
 * and `itemId` is `number | string | null`. Only auto-increment columns exclude null: `config_key`
 * is typed `string | null` although the table refuses null there. A query that selects other
 * columns or computes values needs its own row type.
 */
export type TableRow<Table extends TableName> = {
  [C in ColumnOf<Table>]: StoredValue<DatabaseSchema[Table][C]>
}

/** The values to write to some columns of a table. If the table is known only at run time, any columns are allowed. */
export type RowValues<Table extends string> = Table extends TableName
  ? { [C in ColumnOf<Table>]?: unknown }
  : Record<string, unknown>
