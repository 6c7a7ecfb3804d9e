/** Uploads that failed, until the doctor has read why: such a row may leave the list that is on the screen. */
import { shallowRef, triggerRef } from 'vue'
import { platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { UNTIL_SYNCHRONISED, unansweredRows } from '@/sync/unanswered'
import type { UploadKindName } from './kinds'
import type { FailedRecord, RowId } from './types'

export interface FailedUpload extends FailedRecord {
  kind: UploadKindName
}

const STORAGE_KEY = 'failedUploads'

/** The storage holds them; this tells who shows them that they have changed. */
const changes = shallowRef({})

/** Who was asked to synchronise first, and has since, needn't read it any more. */
function stillHolds({ kind, id, reason }: FailedUpload): boolean {
  const { table }: RecordKind = recordKinds[kind]
  const { unclear, another } = UNTIL_SYNCHRONISED
  if (!table || ![unclear, another].includes(reason)) return true
  return unansweredRows(table).includes(Number(id))
}

export function failedUploads(): FailedUpload[] {
  void changes.value
  const stored = platform.storage.get(STORAGE_KEY)
  return Array.isArray(stored) ? stored.filter(stillHolds) : []
}

function store(failures: readonly FailedUpload[]): void {
  platform.storage.set(STORAGE_KEY, failures)
  triggerRef(changes)
}

/** What is known of the rows from earlier uploads no longer counts. */
export function keepFailures(
  kind: UploadKindName,
  ids: readonly RowId[],
  failed: readonly FailedRecord[],
): void {
  const before = failedUploads()
  const others = before.filter((one) => one.kind !== kind || !ids.includes(one.id))
  if (failed.length || others.length < before.length) {
    store([...others, ...failed.map((record) => ({ kind, ...record }))])
  }
}

export const forgetFailures = (read: readonly FailedUpload[]): void =>
  store(failedUploads().filter((one) => !read.some(({ kind, id }) => kind === one.kind && id === one.id)))
