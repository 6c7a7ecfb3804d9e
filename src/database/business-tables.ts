/**
 * The tables that hold the doctor's records, and how a row of each is recognised. Migration, deletion, restore,
 * recovery, repair, download and merge take an entry of this list and ask it, never for a table's name.
 */
import type { ColumnOf, TableName } from './schema'

export interface BusinessTable<Table extends TableName = BusinessTableName, Column extends string = string> {
  table: Table
  /** What doctors call its records. */
  label: string
  /** The row's address on this device. */
  key: 'id' | 'appId'
  /** Holds "未上传", "已上传" or "上传失败". */
  status: 'uploadStatus' | 'statusName'
  /** How `itemId`, the server's identifier, is stored; tables without it have none. */
  itemId?: 'number' | 'text'
  /** Has `syncOrphanRevertedToNotUploadedAt`. */
  hasRevertMark: boolean
  hasLastTime: boolean
  /** Has `serverData`. */
  keepsServerData: boolean
  /** What tells a downloaded record from others, the surest set of columns first. */
  identity?: readonly (readonly Column[])[]
  /** Finds a record whose row lacks the server's identifier; `day` counts by its calendar day. */
  linkKey?: { columns: readonly Column[]; day?: Column }
  /** Rows that agree in these are one record for whoever brings lost or deleted ones back. */
  duplicateKey?: readonly Column[]
  /** The ID number of a household's head. Two households of one head are copies only when their people agree. */
  headKey?: Column
}

type Has<Table extends TableName, Column> = Column extends ColumnOf<Table> ? true : false

type Entries = {
  [Table in TableName]?: BusinessTable<Table, ColumnOf<Table>> & {
    hasRevertMark: Has<Table, 'syncOrphanRevertedToNotUploadedAt'>
    hasLastTime: Has<Table, 'lastTime'>
    keepsServerData: Has<Table, 'serverData'>
  }
}

/** In the order in which the doctor reads what can be restored. */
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
    // A household may get another head.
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
} as const satisfies Entries

export type BusinessTableName = keyof typeof businessTables

/** Those that have all of these, from which follows what is done with a table. */
export const tablesWith = (...properties: (keyof BusinessTable)[]): BusinessTable[] =>
  Object.values<BusinessTable>(businessTables).filter((entry) =>
    properties.every((property) => entry[property]),
  )

/** Whether a column says something, in SQL. Several things may stand where there is nothing. */
export const buildNotEmptyCondition = (column: string): string =>
  `ifnull(lower(trim(${column})), '') NOT IN ('', 'null', '0', '-1')`

/** Whether a row is of this kind, in SQL. A table without the column `type` holds a single one. */
export const buildTypeCondition = (type?: number): string => (type === undefined ? 'true' : `type = ${type}`)

/** For `IN_LIST`: the letter at the end of an ID number may be small or capital. */
export const getCaseVariants = (value: unknown): unknown[] => [
  value,
  String(value).toUpperCase(),
  String(value).toLowerCase(),
]

/** For a table whose name is known only at run time. */
export const findBusinessTable = (table: string): BusinessTable | undefined =>
  Object.values<BusinessTable>(businessTables).find((entry) => entry.table === table)

/** The column with a row's address on this device. */
export const keyOf = (table: string): 'id' | 'appId' => findBusinessTable(table)?.key ?? 'id'
