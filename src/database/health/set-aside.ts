/**
 * Damaged database files that another took the place of. Only somebody who knows how may get more out of them, so they
 * are kept until the person has exported or removed them.
 */
import { formatDate } from '@/common/dates'
import { type FileEntry, platform } from '@/platform'

const FOLDER = 'damaged'
const PARTIAL = '.part'

const pathOf = (name: string) => `${FOLDER}/${name}`

/** Answers where the copy is. */
export async function copyDamagedDatabase(databasePath: string): Promise<string> {
  const path = pathOf(`korvel-${formatDate(new Date(), 'YYYYmmdd-HHMMSS')}.db`)
  await platform.sqlite.saveToDocuments(databasePath, path + PARTIAL)
  await platform.files.move(path + PARTIAL, path)
  return path
}

/** Left behind by a start that was ended meanwhile. */
export async function deletePartialCopies(): Promise<void> {
  for (const { name } of await platform.files.list(FOLDER))
    if (name.endsWith(PARTIAL)) await platform.files.remove(pathOf(name))
}

export const listDamagedDatabases = (): Promise<FileEntry[]> => platform.files.list(FOLDER)

export const exportDamagedDatabase = (name: string): Promise<string> =>
  platform.files.offerDownload(pathOf(name), name)

export const deleteDamagedDatabase = (name: string): Promise<void> => platform.files.remove(pathOf(name))
