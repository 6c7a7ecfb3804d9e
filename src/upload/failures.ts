/** Uploads that failed, until the doctor has read why: such a row may leave the list that is on the screen. */
import { shallowRef, triggerRef } from 'vue'
import { isBlank, recordsOf } from '@/common/values'
import { platform } from '@/platform'
import { type UploadKindName, uploadOf } from './kinds'
import { storeOf } from './stores/store'
import type { FailedRecord, RowId } from './types'

export interface FailedUpload extends FailedRecord {
  kind: UploadKindName
}

const STORAGE_KEY = 'failedUploads'

/** The storage holds them; this tells who shows them that they have changed. */
export const failuresChange = shallowRef({})

const stored = () => recordsOf<FailedUpload>(platform.storage.get(STORAGE_KEY))

function store(failures: readonly FailedUpload[]): void {
  platform.storage.set(STORAGE_KEY, failures)
  triggerRef(failuresChange)
}

/** The record itself no longer says why once it was corrected, deleted or settled by a synchronisation. */
async function stillHolds({ kind: name, id, reason }: FailedUpload): Promise<boolean> {
  const [entry] = await storeOf(name).read([id], await uploadOf(name))
  return entry !== undefined && (reason === '' || !isBlank(entry.row.reason))
}

export async function failedUploads(): Promise<FailedUpload[]> {
  const failures = stored()
  const holding = await Promise.all(failures.map(stillHolds))
  const outdated = failures.filter((_, i) => !holding[i])
  if (outdated.length) forgetFailures(outdated)
  return failures.filter((_, i) => holding[i])
}

/** What is known of the rows from earlier uploads no longer counts. */
export function keepFailures(
  kind: UploadKindName,
  ids: readonly RowId[],
  failed: readonly FailedRecord[],
): void {
  const before = stored()
  const others = before.filter((one) => one.kind !== kind || !ids.includes(one.id))
  if (failed.length || others.length < before.length) {
    store([...others, ...failed.map((record) => ({ kind, ...record }))])
  }
}

export const forgetFailures = (read: readonly FailedUpload[]): void =>
  store(stored().filter((one) => !read.some(({ kind, id }) => kind === one.kind && id === one.id)))
