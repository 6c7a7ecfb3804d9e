/**
 * Copies of damaged database files that were replaced. An expert may recover more from them, so they are kept until the
 * doctor exports or deletes them.
 */
import { formatDate } from '@/common/dates'
import { type FileEntry, platform } from '@/platform'

const DAMAGED_FILES_FOLDER = 'damaged'
const PARTIAL_COPY_SUFFIX = '.part'

const getPath = (name: string) => `${DAMAGED_FILES_FOLDER}/${name}`

/** Returns the path of the copy. */
export async function copyDamagedDatabase(databasePath: string): Promise<string> {
  const path = getPath(`korvel-${formatDate(new Date(), 'YYYYmmdd-HHMMSS')}.db`)
  await platform.sqlite.saveToDocuments(databasePath, path + PARTIAL_COPY_SUFFIX)
  await platform.files.move(path + PARTIAL_COPY_SUFFIX, path)
  return path
}

/** Partial copies remain if the application is closed while it copies. */
export async function deletePartialCopies(): Promise<void> {
  for (const { name } of await platform.files.list(DAMAGED_FILES_FOLDER))
    if (name.endsWith(PARTIAL_COPY_SUFFIX)) await platform.files.remove(getPath(name))
}

export const listDamagedDatabases = (): Promise<FileEntry[]> => platform.files.list(DAMAGED_FILES_FOLDER)

export const exportDamagedDatabase = (name: string): Promise<string> =>
  platform.files.offerDownload(getPath(name), name)

export const deleteDamagedDatabase = (name: string): Promise<void> => platform.files.remove(getPath(name))
