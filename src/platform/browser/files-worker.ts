/** Works on the documents folder. A worker can add to a file in place; the page would copy it for every line. */
import type { FileEntry, FilesService } from '../index'
import { emptyFile, findFile, findFolder, isMissing, locate, readFile, writeFile } from './documents'
import { answerCalls } from './worker-calls'

async function unlessMissing<T>(work: () => Promise<T>): Promise<T | undefined> {
  try {
    return await work()
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

async function removeFile(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  await emptyFile(folder, name)
  await folder.removeEntry(name)
}

async function removeFiles(folder: FileSystemDirectoryHandle): Promise<void> {
  const entries = await Array.fromAsync(folder.values())
  for (const entry of entries)
    await (entry.kind === 'directory' ? removeFiles(entry) : removeFile(folder, entry.name))
}

const service: Omit<FilesService, 'offerDownload'> = {
  async list(path) {
    const files: FileEntry[] = []
    const folder = await unlessMissing(() => findFolder(path))
    for await (const entry of folder?.values() ?? []) {
      if (entry.kind === 'file') files.push({ name: entry.name, size: (await entry.getFile()).size })
    }
    return files
  },
  size: (path) => unlessMissing(async () => (await readFile(path)).size),
  readText: async (path) => (await readFile(path)).text(),
  append: (path, text) => writeFile(path, [new TextEncoder().encode(text)], 'append'),
  async move(from, to) {
    const file = await findFile(from)
    const { folder, name } = await locate(to, true)
    await file.move(folder, name)
  },
  remove: async (path) =>
    unlessMissing(async () => {
      const { folder, name } = await locate(path)
      await removeFile(folder, name)
    }),
  removeAll: () => unlessMissing(async () => removeFiles(await findFolder(''))),
}

answerCalls(service)
