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
export const failuresTrigger = shallowRef({})

const readStoredFailures = () => toRecords<FailedUpload>(platform.storage.get(STORAGE_KEY))

function writeFailures(failures: readonly FailedUpload[]): void {
  platform.storage.set(STORAGE_KEY, failures)
  triggerRef(failuresTrigger)
}

/** Returns stored failures, and deletes those whose record was corrected, deleted or settled by a synchronisation. */
export async function readFailedUploads(): Promise<FailedUpload[]> {
  const failures = readStoredFailures()
  const unresolvedFailures: FailedUpload[] = []
  for (const kindName of new Set(failures.map(({ kind }) => kind))) {
    const failuresOfKind = failures.filter(({ kind }) => kind === kindName)
    const ids = failuresOfKind.map(({ id }) => id)
    const storedEntries = await getRecordStore(kindName).read(ids, await loadUploadKind(kindName))
    const currentReasons = new Map(storedEntries.map(({ row }) => [row.id, row.reason]))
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
  failedRecords: readonly FailedRecord[],
): void {
  const failuresBefore = readStoredFailures()
  const otherFailures = failuresBefore.filter((one) => one.kind !== kind || !ids.includes(one.id))
  if (failedRecords.length || otherFailures.length < failuresBefore.length) {
    writeFailures([...otherFailures, ...failedRecords.map((record) => ({ kind, ...record }))])
  }
}

export const deleteFailures = (failures: readonly FailedUpload[]): void =>
  writeFailures(
    readStoredFailures().filter(
      (one) => !failures.some(({ kind, id }) => kind === one.kind && id === one.id),
    ),
  )
