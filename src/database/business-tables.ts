/**
 * The tables with the doctor's records, and how each of them stores and identifies its rows. Code that serves all
 * tables, such as restore and merge, reads these properties instead of checking table names.
 */
import type { ColumnOf, TableName } from './schema'

export interface BusinessTable<Table extends TableName = BusinessTableName, Column extends string = string> {
  table: Table
  /** Name of the records, shown to the doctor. */
  label: string
  /** Column with the row ID. */
  key: 'id' | 'appId'
  /** Column with the upload status: "未上传", "已上传" or "上传失败". */
  status: 'uploadStatus' | 'statusName'
  /** Type of the column `itemId` with the server identifier. Undefined if the table has no such column. */
  itemId?: 'number' | 'text'
  /** Has the column `syncOrphanRevertedToNotUploadedAt`. */
  hasRevertMark: boolean
  hasLastTime: boolean
  /** Has the column `serverData`. */
  keepsServerData: boolean
  /** Sets of columns that identify a downloaded record, the most reliable set first. */
  identity?: readonly (readonly Column[])[]
  /**
   * Columns by which a downloaded record finds its row if that has no server identifier yet. `day` is compared by
   * calendar day.
   */
  linkKey?: { columns: readonly Column[]; day?: Column }
  /** Columns that tell whether a lost or deleted record exists again. */
  duplicateKey?: readonly Column[]
  /**
   * Column with the ID number of a household's head. Households with the same head are duplicates only if their data is
   * equal.
   */
  headKey?: Column
}

type HasColumn<Table extends TableName, Column> = Column extends ColumnOf<Table> ? true : false

type BusinessTablesByName = {
  [Table in TableName]?: BusinessTable<Table, ColumnOf<Table>> & {
    hasRevertMark: HasColumn<Table, 'syncOrphanRevertedToNotUploadedAt'>
    hasLastTime: HasColumn<Table, 'lastTime'>
    keepsServerData: HasColumn<Table, 'serverData'>
  }
}

/** Sorted as the doctor sees them when restoring deleted records. */
export const businessTables = {
  familyFile: {
    table: 'familyFile',
    label: '家庭档案',
    key: 'id',
    status: 'uploadStatus',
    itemId: 'text',
    hasRevertMark: true,
    hasLastTime: false,
    keepsServerData: true,
    // The head can change, so the server identifier comes first.
    identity: [['itemId'], ['headCertNum']],
    duplicateKey: ['itemId'],
    headKey: 'headCertNum',
  },
  followUp: {
    table: 'followUp',
    label: '随访记录',
    key: 'id',
    status: 'uploadStatus',
    itemId: 'number',
    hasRevertMark: true,
    hasLastTime: true,
    keepsServerData: true,
    identity: [['itemId', 'type']],
    linkKey: { columns: ['certNumId', 'type'], day: 'followupDate' },
    duplicateKey: ['itemId', 'type'],
  },
  commonFollowUp: {
    table: 'commonFollowUp',
    label: '一般人群随访',
    key: 'id',
    status: 'uploadStatus',
    itemId: 'text',
    hasRevertMark: true,
    hasLastTime: true,
    keepsServerData: true,
    identity: [['itemId']],
    linkKey: { columns: ['certNumId'], day: 'followupDate' },
    duplicateKey: ['itemId'],
  },
  profile: {
    table: 'profile',
    label: '个人档案',
    key: 'id',
    status: 'uploadStatus',
    itemId: 'number',
    hasRevertMark: true,
    hasLastTime: true,
    keepsServerData: true,
    identity: [['itemId']],
    linkKey: { columns: ['certNumId'] },
    duplicateKey: ['itemId'],
  },
  personSign: {
    table: 'personSign',
    label: '个人签约',
    key: 'id',
    status: 'uploadStatus',
    itemId: 'text',
    hasRevertMark: false,
    hasLastTime: true,
    keepsServerData: true,
    identity: [['itemId'], ['certNumId', 'signaTime', 'contractDocId']],
    duplicateKey: ['certNumId', 'signaTime', 'contractDocId'],
  },
  pushDatas: {
    table: 'pushDatas',
    label: '健康问诊',
    key: 'id',
    status: 'statusName',
    hasRevertMark: false,
    hasLastTime: false,
    keepsServerData: false,
  },
  chineseMedicine: {
    table: 'chineseMedicine',
    label: '老年人中医药',
    key: 'appId',
    status: 'statusName',
    hasRevertMark: false,
    hasLastTime: false,
    keepsServerData: false,
    linkKey: { columns: ['certNumId', 'assesTime'] },
  },
} as const satisfies BusinessTablesByName

export type BusinessTableName = keyof typeof businessTables

/** Returns the tables that have all of these properties, such as `linkKey`. */
export const getTablesWith = (...properties: (keyof BusinessTable)[]): BusinessTable[] =>
  Object.values<BusinessTable>(businessTables).filter((entry) =>
    properties.every((property) => entry[property]),
  )

/** Returns SQL that is true if the column has a value. 'null', 0 and -1 count as empty, too. */
export const buildNotEmptyCondition = (column: string): string =>
  `ifnull(lower(trim(${column})), '') NOT IN ('', 'null', '0', '-1')`

/** Without a type, matches every row, because tables without the column `type` contain records of one kind. */
export const buildTypeCondition = (type?: number): string => (type === undefined ? 'true' : `type = ${type}`)

/** Returns an ID number with "x" and with "X" at its end, to be bound to `IN_LIST_SQL`: tables contain both. */
export const getCaseVariants = (value: unknown): unknown[] => [
  value,
  String(value).toUpperCase(),
  String(value).toLowerCase(),
]

export const findBusinessTable = (table: string): BusinessTable | undefined =>
  Object.values<BusinessTable>(businessTables).find((entry) => entry.table === table)

/** Returns the name of the column with the row ID. */
export const getRowIdColumn = (table: string): 'id' | 'appId' => findBusinessTable(table)?.key ?? 'id'
