/** What the parts of an upload hand to each other. */
import type { ServerCall } from '@/api/endpoints'
import type { AddressKey } from '@/api/request'
import type { StoredRecord } from '@/records/stored'
import type { AskAboutConflicts } from '@/sync/conflicts/types'
import type { Pairable } from './answers/pairing'
import type { UploadResultItem } from './answers/results'
import type { UploadMessages } from './words'

/** A row's id; in a list in storage the resident's ID number. */
export type RowId = number | string

/** A table's columns, or a whole entry of a list in storage. */
export interface UploadRow {
  id: RowId
  [column: string]: unknown
}

/** A record as it was when it was sent. */
export interface SentRecord extends Pairable {
  id: RowId
  row: UploadRow
  form: StoredRecord
  /** The server has no identifier for it yet. */
  isNew: boolean
}

export interface MatchedResult {
  result: UploadResultItem
  sent: SentRecord
}

/** A row that wasn't sent, or was refused, and why. */
export interface FailedRow {
  row: UploadRow
  reason: string
}

export interface FailedRecord {
  id: RowId
  residentName: string
  certNumId: string
  /** For the doctor. */
  reason: string
}

/** Who enters the records on the server. */
export interface Inputter {
  inputter: string
  inputterId: string
}

/** What the one who starts an upload may decide. */
export interface UploadOptions {
  /** Whose login the server is told; that of whoever is logged in when left out. */
  sender?: { account: string; pwd: string }
  inputter?: Inputter
  /** The inputter of records that the server knows already changes, too. */
  replacesInputter?: boolean
  /** The server learns which device it was; yes when left out. */
  deviceId?: boolean
  /** Failures are told by the caller alone, and leave no notice for the doctor. */
  silent?: boolean
  /** It is all that waits: nobody has chosen a record, also when there is only one. */
  isEverything?: boolean
  /** What the caller does in another way than the kind. */
  kind?: Partial<UploadKind>
  /** Without it the device's version counts. */
  ask?: AskAboutConflicts
  /** Told when the server is asked what it holds of the records, and when that is over. */
  onAsking?: (isAsking: boolean) => void
  /** Called after each request with the number of records that are done. */
  onProgress?: (done: number) => void
}

/** How records of one kind go to the server and come back. */
export interface UploadKind {
  send: ServerCall
  /** Under which the address of the server that takes it is stored; the system's when left out. */
  server?: AddressKey
  /** The name under which the server expects the records. */
  list: string
  /** What it expects beside them. */
  beside?: (options: UploadOptions) => StoredRecord
  /** Whether a part of the row can't be read. Sent without it, the record would empty that part on the server. */
  isDamaged?: (row: StoredRecord) => boolean
  /** What is sent of a record; the whole record when left out. */
  toItem?: (form: StoredRecord, row: UploadRow) => StoredRecord
  /** The server takes one record a resident. Of several the newest is sent. */
  onePerResident?: boolean
  /** What a doctor fills in. By these a record without an identifier is told from a colleague's. */
  fields?: readonly string[]
  /** Tells a record from the others that are sent with it. */
  keyOf: (record: StoredRecord) => string | undefined
  /** The server answers in the order in which the records came, so results needn't name them. */
  keepsOrder?: true
  /** An empty result says nothing about the record. */
  readResult?: (result: UploadResultItem) => UploadResultItem
  /**
   * What the stored record takes over from the server's. Whatever is left out or empty there stays as it is. An answer
   * to a refused record says less.
   */
  takeOver: (server: StoredRecord, sent: Pick<SentRecord, 'form'>, isRefused: boolean) => StoredRecord
  /** What the server has for certain of a record that it took; all of it when left out. */
  confirmed?: (record: StoredRecord) => StoredRecord
  /** What of that has a column of its own, besides the identifier. */
  columns?: readonly string[]
  /**
   * What to do about a new record whose upload wasn't answered: ask for it, or send it again because the server
   * recognises it. The server shows a resident's latest record of each kind, under this name. When left out, nobody can
   * tell before the next synchronisation.
   */
  ifUnanswered?: { askFor: string } | 'send-again'
  words?: Partial<UploadMessages>
  /** What is different when they go together with all other kinds. */
  amongAll?: Partial<UploadKind>
  /** What else the answers bring; says what the doctor should know of it. */
  finish?: (answers: readonly MatchedResult[], options: UploadOptions) => Promise<string[]>
}

export interface StoredEntry {
  row: UploadRow
  /** Nothing when it can't be read. */
  form: StoredRecord | undefined
  /** Why it may not be sent, whatever it holds. */
  refusal?: string
}

/** Where the records of a kind wait for their upload. */
export interface RecordStore {
  /** How many were never sent since their last change. */
  countWaiting(): Promise<number>
  /** Those that the server has said no to, and that `countWaiting` doesn't count. */
  findRefused(): Promise<RowId[]>
  read(ids: readonly RowId[], kind: UploadKind): Promise<StoredEntry[]>
  /** Says at each row why it wasn't sent, or no longer says so. */
  setReasons(rows: readonly FailedRow[]): Promise<unknown>
  /** Writes all answers or none. Answers the rows that got an identifier which another row has. */
  write(kind: UploadKind, answers: readonly MatchedResult[]): Promise<FailedRow[]>
}
