/**
 * Copies of damaged database files that were replaced. An expert may recover more from them, so they are kept until the
 * doctor deletes them.
 */
import { formatDate } from '@/common/dates'
import { type FileEntry, platform } from '@/platform'

const DAMAGED_FILES_FOLDER = 'damaged'
const PARTIAL_COPY_SUFFIX = '.part'

const getDamagedFilePath = (name: string) => `${DAMAGED_FILES_FOLDER}/${name}`

/** Copies under a temporary name first, so that an incomplete copy can be recognised. Returns the path of the copy. */
export async function copyDamagedDatabase(databasePath: string): Promise<string> {
  const path = getDamagedFilePath(`korvel-${formatDate(new Date(), 'YYYYmmdd-HHMMSS')}.db`)
  await platform.sqlite.saveToDocuments(databasePath, path + PARTIAL_COPY_SUFFIX)
  await platform.files.move(path + PARTIAL_COPY_SUFFIX, path)
  return path
}

/** Deletes copies that are incomplete because the application was closed meanwhile. */
export async function deletePartialCopies(): Promise<void> {
  for (const { name } of await platform.files.list(DAMAGED_FILES_FOLDER))
    if (name.endsWith(PARTIAL_COPY_SUFFIX)) await platform.files.remove(getDamagedFilePath(name))
}

export const listDamagedDatabases = (): Promise<FileEntry[]> => platform.files.list(DAMAGED_FILES_FOLDER)

export const exportDamagedDatabase = (name: string): Promise<string> =>
  platform.files.offerDownload(getDamagedFilePath(name), name)

export const deleteDamagedDatabase = (name: string): Promise<void> =>
  platform.files.remove(getDamagedFilePath(name))
