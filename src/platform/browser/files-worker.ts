/** Works on the documents folder. A worker can add to a file in place; the page would copy it for every line. */
import type { FileEntry, FilesService } from '../index'
import {
  emptyFile,
  findFile,
  findFolder,
  findParentFolder,
  isNotFoundError,
  readFile,
  writeFile,
} from './documents'
import { serveWorkerCalls } from './worker-calls'

const PIECE = 4_194_304

async function unlessMissing<T>(work: () => Promise<T>): Promise<T | undefined> {
  try {
    return await work()
  } catch (error) {
    if (isNotFoundError(error)) return undefined
    throw error
  }
}

async function removeFile(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  await emptyFile(folder, name)
  await folder.removeEntry(name)
}

async function removeFiles(folder: FileSystemDirectoryHandle): Promise<void> {
  const entries: (FileSystemDirectoryHandle | FileSystemFileHandle)[] = []
  for await (const entry of folder.values()) entries.push(entry)
  for (const entry of entries)
    await (entry.kind === 'directory' ? removeFiles(entry) : removeFile(folder, entry.name))
}

/** A damaged database may be larger than the memory that the device has left. */
function* piecesOf(content: File): Iterable<Uint8Array> {
  const reader = new FileReaderSync()
  for (let at = 0; at < content.size; at += PIECE)
    yield new Uint8Array(reader.readAsArrayBuffer(content.slice(at, at + PIECE)))
}

async function copyFile(file: FileSystemFileHandle, path: string): Promise<void> {
  try {
    await writeFile(path, piecesOf(await file.getFile()), 'replace')
  } catch (error) {
    await service.remove(path)
    throw error
  }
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
    const { folder, name } = await findParentFolder(to, true)
    try {
      await file.move(folder, name)
    } catch {
      // Chromium 110 to 123 moves no file at all, and 109 none to where another is.
      await copyFile(file, to)
      await service.remove(from)
    }
  },
  remove: async (path) =>
    unlessMissing(async () => {
      const { folder, name } = await findParentFolder(path)
      await removeFile(folder, name)
    }),
  removeAll: () => unlessMissing(async () => removeFiles(await findFolder(''))),
}

serveWorkerCalls(service)
