import type { BusinessTable } from '@/database/business-tables'

/** A table whose records come from the server. */
export type SyncedTable = BusinessTable & Required<Pick<BusinessTable, 'identity' | 'itemId'>>

/** A downloaded record as its table keeps it: the table's columns, and the whole record as JSON in `data`. */
export interface ServerRow {
  uploadStatus: '已上传'
  data: string
  [column: string]: unknown
}

/** A stored row with the columns that downloaded ones have. */
export interface LocalRow {
  id: number
  itemId?: unknown
  [column: string]: unknown
}

export interface LocalRowWithStatus extends LocalRow {
  /** 1 when it holds something that wasn't sent. */
  isChanged: number
  /** 1 when it counts as not sent only because a synchronisation missed it. */
  isTurnedBack: number
}

/** An uploaded household of which the server returned fewer members. The local one stays until somebody decides. */
export interface MemberShrinkConflict {
  localRow: LocalRow
  serverRow: ServerRow
  localMemberCount: number
  serverMemberCount: number
}

export interface MergeResult {
  inserted: number
  updated: number
  /** Stored rows that stayed because they hold what the server hasn't seen. */
  kept: number
  unchanged: number
  /** Of the kept rows, those that got the server's identifier. */
  businessKeyLinked: number
  memberShrinkConflicts: MemberShrinkConflict[]
  /** Records that are to be merged again when the download is over: only then is it clear whose rows they are. */
  open: ServerRow[]
}
