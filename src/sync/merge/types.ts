import type { BusinessTable } from '@/database/business-tables'

/** A table whose records are downloaded from the server. */
export type SyncedTable = BusinessTable & Required<Pick<BusinessTable, 'identity' | 'itemId'>>

/** A downloaded record with the columns of its table. `data` is the whole record as JSON. */
export interface ServerRow {
  uploadStatus: '已上传'
  data: string
  [column: string]: unknown
}

/** A stored row with the same columns as the downloaded ones. */
export interface LocalRow {
  id: number
  itemId?: unknown
  [column: string]: unknown
}

export interface LocalRowWithStatus extends LocalRow {
  /** 1 if the row has unsent changes. */
  isChanged: number
  /** 1 if the row was reverted and not edited since. */
  isTurnedBack: number
}

/** The server has returned an uploaded household with fewer members. The local one stays until the doctor decides. */
export interface MemberShrinkConflict {
  localRow: LocalRow
  serverRow: ServerRow
  localMemberCount: number
  serverMemberCount: number
}

export interface MergeResult {
  inserted: number
  updated: number
  /** Rows that weren't overwritten, because they have unsent changes or the doctor has to decide. */
  kept: number
  unchanged: number
  /** Rows that had no server identifier and got the one of a downloaded record. */
  businessKeyLinked: number
  memberShrinkConflicts: MemberShrinkConflict[]
  /** Records to merge again after the last page, because only then it is clear which rows belong to them. */
  postponed: ServerRow[]
}
