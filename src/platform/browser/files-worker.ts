/**
 * Works on the documents folder. Only a worker can append to a file: a page would have to copy the whole file for each
 * line.
 */
import type { FileEntry, FilesService } from '../index'
import {
  findFile,
  findFolder,
  findParentFolder,
  isNotFoundError,
  readFile,
  truncateFile,
  writeFile,
} from './documents'
import { serveWorkerCalls } from './worker-calls'

const READ_CHUNK_BYTES = 4_194_304

async function ignoreNotFoundError<T>(work: () => Promise<T>): Promise<T | undefined> {
  try {
    return await work()
  } catch (error) {
    if (isNotFoundError(error)) return undefined
    throw error
  }
}

async function deleteFile(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  await truncateFile(folder, name)
  await folder.removeEntry(name)
}

async function deleteAllFiles(folder: FileSystemDirectoryHandle): Promise<void> {
  const entries: (FileSystemDirectoryHandle | FileSystemFileHandle)[] = []
  for await (const entry of folder.values()) entries.push(entry)
  for (const entry of entries)
    await (entry.kind === 'directory' ? deleteAllFiles(entry) : deleteFile(folder, entry.name))
}

/** Reads in chunks, because a damaged database may be larger than the free memory. */
function* readInChunks(content: File): Iterable<Uint8Array> {
  const reader = new FileReaderSync()
  for (let at = 0; at < content.size; at += READ_CHUNK_BYTES)
    yield new Uint8Array(reader.readAsArrayBuffer(content.slice(at, at + READ_CHUNK_BYTES)))
}

async function copyFile(file: FileSystemFileHandle, path: string): Promise<void> {
  try {
    await writeFile(path, readInChunks(await file.getFile()), 'replace')
  } catch (error) {
    await filesService.remove(path)
    throw error
  }
}

const filesService: Omit<FilesService, 'offerDownload'> = {
  async list(path) {
    const files: FileEntry[] = []
    const folder = await ignoreNotFoundError(() => findFolder(path))
    for await (const entry of folder?.values() ?? []) {
      if (entry.kind !== 'file') continue
      // Skips a file that was deleted meanwhile, such as a temporary one of the browser.
      const file = await ignoreNotFoundError(() => entry.getFile())
      if (file) files.push({ name: entry.name, size: file.size })
    }
    return files
  },
  size: (path) => ignoreNotFoundError(async () => (await readFile(path)).size),
  readText: async (path) => (await readFile(path)).text(),
  append: (path, text) => writeFile(path, [new TextEncoder().encode(text)], 'append'),
  async move(from, to) {
    const file = await findFile(from)
    const { folder, name } = await findParentFolder(to, true)
    try {
      await file.move(folder, name)
    } catch {
      // Chromium 110 to 123 can't move files, and 109 can't replace an existing one.
      await copyFile(file, to)
      await filesService.remove(from)
    }
  },
  remove: async (path) =>
    ignoreNotFoundError(async () => {
      const { folder, name } = await findParentFolder(path)
      await deleteFile(folder, name)
    }),
  removeAll: () => ignoreNotFoundError(async () => deleteAllFiles(await findFolder(''))),
}

serveWorkerCalls(filesService)
