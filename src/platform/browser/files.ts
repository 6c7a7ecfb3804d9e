import type { FilesService } from '../index'
import { readFile } from './documents'
import { createWorkerCaller } from './worker-calls'

declare global {
  interface FileSystemFileHandle {
    /** Replaces a file of that name. Browsers have it, TypeScript's library doesn't yet. */
    move(folder: FileSystemDirectoryHandle, name: string): Promise<void>
  }
}

const LARGEST_COPY = 16_777_216

async function offerDownload(path: string, name: string): Promise<string> {
  const file = await readFile(path)
  // A log that grows while the browser saves it would spoil the download. A database doesn't, but may fill the memory.
  const content = file.size > LARGEST_COPY ? file : new Blob([await file.arrayBuffer()])
  const link = document.createElement('a')
  link.href = URL.createObjectURL(content)
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  return name
}

export function createFiles(): FilesService {
  const call = createWorkerCaller(
    new Worker(new URL('./files-worker.ts', import.meta.url), { type: 'module' }),
  )
  return {
    list: (folder) => call('list', folder),
    size: (path) => call('size', path),
    readText: (path) => call('readText', path),
    append: (path, text) => call('append', path, text),
    move: (from, to) => call('move', from, to),
    remove: (path) => call('remove', path),
    removeAll: () => call('removeAll'),
    offerDownload,
  }
}
