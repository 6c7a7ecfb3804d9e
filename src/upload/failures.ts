/** Uploads that failed, until the doctor has read why: such a row may leave the list that is on the screen. */
import { shallowRef, triggerRef } from 'vue'
import { isBlank, toRecords } from '@/common/values'
import { platform } from '@/platform'
import { loadUploadKind, type UploadKindName } from './kinds'
import { getRecordStore } from './stores/store'
import type { FailedRecord, RowId } from './types'

export interface FailedUpload extends FailedRecord {
  kind: UploadKindName
}

const STORAGE_KEY = 'failedUploads'

/** The storage holds them; this tells who shows them that they have changed. */
export const failuresChange = shallowRef({})

const stored = () => toRecords<FailedUpload>(platform.storage.get(STORAGE_KEY))

function store(failures: readonly FailedUpload[]): void {
  platform.storage.set(STORAGE_KEY, failures)
  triggerRef(failuresChange)
}

/** Without those whose record no longer says why: it was corrected, deleted or settled by a synchronisation. */
export async function readFailedUploads(): Promise<FailedUpload[]> {
  const failures = stored()
  const holding: FailedUpload[] = []
  for (const name of new Set(failures.map(({ kind }) => kind))) {
    const own = failures.filter(({ kind }) => kind === name)
    const ids = own.map(({ id }) => id)
    const entries = await getRecordStore(name).read(ids, await loadUploadKind(name))
    const reasons = new Map(entries.map(({ row }) => [row.id, row.reason]))
    const holds = ({ id, reason }: FailedUpload) =>
      reasons.has(id) && (reason === '' || !isBlank(reasons.get(id)))
    holding.push(...own.filter(holds))
  }
  const outdated = failures.filter((one) => !holding.includes(one))
  if (outdated.length) deleteFailures(outdated)
  return holding
}

/** What is known of the rows from earlier uploads no longer counts. */
export function saveFailures(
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

export const deleteFailures = (read: readonly FailedUpload[]): void =>
  store(stored().filter((one) => !read.some(({ kind, id }) => kind === one.kind && id === one.id)))
