/** Stores failed uploads until the doctor has read why, because the row itself may disappear from the open list. */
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

/** Triggered on each change, because the storage isn't reactive. */
export const failuresChange = shallowRef({})

const readStoredFailures = () => toRecords<FailedUpload>(platform.storage.get(STORAGE_KEY))

function writeFailures(failures: readonly FailedUpload[]): void {
  platform.storage.set(STORAGE_KEY, failures)
  triggerRef(failuresChange)
}

/** Returns stored failures, and deletes those whose record was corrected, deleted or settled by a synchronisation. */
export async function readFailedUploads(): Promise<FailedUpload[]> {
  const failures = readStoredFailures()
  const unresolvedFailures: FailedUpload[] = []
  for (const name of new Set(failures.map(({ kind }) => kind))) {
    const failuresOfKind = failures.filter(({ kind }) => kind === name)
    const ids = failuresOfKind.map(({ id }) => id)
    const entries = await getRecordStore(name).read(ids, await loadUploadKind(name))
    const currentReasons = new Map(entries.map(({ row }) => [row.id, row.reason]))
    const isUnresolved = ({ id, reason }: FailedUpload) =>
      currentReasons.has(id) && (reason === '' || !isBlank(currentReasons.get(id)))
    unresolvedFailures.push(...failuresOfKind.filter(isUnresolved))
  }
  const resolvedFailures = failures.filter((one) => !unresolvedFailures.includes(one))
  if (resolvedFailures.length) deleteFailures(resolvedFailures)
  return unresolvedFailures
}

/** Replaces earlier failures of these rows. */
export function saveFailures(
  kind: UploadKindName,
  ids: readonly RowId[],
  failed: readonly FailedRecord[],
): void {
  const failuresBefore = readStoredFailures()
  const otherFailures = failuresBefore.filter((one) => one.kind !== kind || !ids.includes(one.id))
  if (failed.length || otherFailures.length < failuresBefore.length) {
    writeFailures([...otherFailures, ...failed.map((record) => ({ kind, ...record }))])
  }
}

export const deleteFailures = (failures: readonly FailedUpload[]): void =>
  writeFailures(
    readStoredFailures().filter(
      (one) => !failures.some(({ kind, id }) => kind === one.kind && id === one.id),
    ),
  )
