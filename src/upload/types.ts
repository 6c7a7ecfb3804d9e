import type { ServerCall } from '@/api/endpoints'
import type { AddressKey } from '@/api/request'
import type { StoredRecord } from '@/records/stored-record'
import type { AskAboutConflicts } from '@/sync/conflicts/types'
import type { UploadMessages } from './messages'
import type { PairableRecord } from './results/pairing'
import type { UploadResultItem } from './results/results'

/** A table's row ID. In stored lists it is the resident's ID number or the exam number. */
export type RowId = number | string

/** The columns of a table row, or an entry of a stored list. */
export interface UploadRow {
  id: RowId
  [column: string]: unknown
}

/** Snapshot of a record when it is sent. The doctor may edit the row before the reply comes. */
export interface SentRecord extends PairableRecord {
  id: RowId
  row: UploadRow
  form: StoredRecord
  /** The server hasn't assigned an identifier yet. */
  isNew: boolean
}

export interface MatchedResult {
  result: UploadResultItem
  sent: SentRecord
}

/** A row that was held back, refused, or left without a result. */
export interface FailedRow {
  row: UploadRow
  reason: string
}

export interface FailedRecord {
  id: RowId
  residentName: string
  certNumId: string
  reason: string
}

/** The doctor whom the server registers as having entered the record. */
export interface Inputter {
  inputter: string
  inputterId: string
}

export interface UploadOptions {
  /** The login at the start of the upload. `uploadRecords` sets it. */
  sender?: { account: string; pwd: string }
  inputter?: Inputter
  /** Also replaces the inputter of records that the server already has. */
  replacesInputter?: boolean
  /** Whether the device's identifier is sent; default true. */
  deviceId?: boolean
  /** Doesn't ask whether to send doubtful rows, and stores no failures for the notice. The caller reports them. */
  silent?: boolean
  /** Set by "一键上传": the doctor hasn't selected the records, even if there is only one. */
  isEverything?: boolean
  /** Overrides parts of the record kind's upload. */
  kind?: Partial<UploadKind>
  /** Lets the doctor decide about conflicts. Without it, the device's version is kept. */
  ask?: AskAboutConflicts
  /** Called with true when the server is asked about doubtful rows, and with false afterwards. */
  onAsking?: (isAsking: boolean) => void
  /** Called after each request with the number of records processed so far. */
  onProgress?: (processedCount: number) => void
}

/** Defines how records of one kind are sent, and how the server's results are stored. */
export interface UploadKind {
  send: ServerCall
  /** Storage key of the server's address; default: the system server. */
  server?: AddressKey
  /** The request's key for the list of records. */
  list: string
  /** Returns what the request contains beside the list of records. */
  beside?: (options: UploadOptions) => StoredRecord
  /** Whether a part of the row can't be parsed. An upload without that part would delete it on the server. */
  isDamaged?: (row: StoredRecord) => boolean
  /** Converts the stored record to what the server expects. */
  toItem?: (form: StoredRecord, row: UploadRow) => StoredRecord
  /** The server keeps one record per resident, so only the newest one is sent. */
  onePerResident?: boolean
  /** Keys that the doctor fills in. Comparing them tells a record without an identifier from a colleague's. */
  fields?: readonly string[]
  /** Identifies a record within its request, to match it with its result. */
  keyOf: (record: StoredRecord) => string | undefined
  /** Results come in the order of the sent records, so they can be matched without a key. */
  keepsOrder?: true
  /** Normalizes a result. Returns an empty object if the result neither accepts nor refuses the record. */
  readResult?: (result: UploadResultItem) => UploadResultItem
  /** Returns what to store from the server's version. Missing and empty values leave the stored ones unchanged. */
  takeOver: (serverRecord: StoredRecord, sent: Pick<SentRecord, 'form'>, isRefused: boolean) => StoredRecord
  /** Returns the parts of an accepted record that the server has for certain; default: all. */
  confirmed?: (record: StoredRecord) => StoredRecord
  /** Columns that also receive the server's values, beside the one with the identifier. */
  columns?: readonly string[]
  /**
   * How to find out whether a new record arrived if its upload wasn't answered: request the resident's latest record,
   * which the reply contains under the key `askFor`, or send it again, if the server detects duplicates. If left out,
   * only a synchronisation can tell.
   */
  ifUnanswered?: { askFor: string } | 'send-again'
  words?: Partial<UploadMessages>
  /** Overrides for "一键上传". */
  amongAll?: Partial<UploadKind>
  /** Runs after the results are stored. Returns notes for the doctor. */
  finish?: (results: readonly MatchedResult[], options: UploadOptions) => Promise<string[]>
}

export interface StoredEntry {
  row: UploadRow
  /** Undefined if it can't be parsed. */
  form: StoredRecord | undefined
  /** Why the row is held back, although its content can be parsed. */
  refusal?: string
}

/** Access to the stored records of a kind, which are in a table or in a list in storage. */
export interface RecordStore {
  countWaiting(): Promise<number>
  /** Finds refused records that `countWaiting` leaves out. */
  findRefused(): Promise<RowId[]>
  read(ids: readonly RowId[], kind: UploadKind): Promise<StoredEntry[]>
  /** Stores why each row wasn't uploaded. An empty reason clears the stored one. */
  setReasons(rows: readonly FailedRow[]): Promise<unknown>
  /** Stores all results or none. Returns rows to which the server assigned the identifier of another row. */
  write(kind: UploadKind, results: readonly MatchedResult[]): Promise<FailedRow[]>
}
