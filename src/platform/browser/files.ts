import type { FilesService } from '../index'
import { readFile } from './documents'
import { createWorkerCaller } from './worker-calls'

declare global {
  interface FileSystemFileHandle {
    /** Replaces an existing file of that name. Declared here, because TypeScript's library lacks this method. */
    move(folder: FileSystemDirectoryHandle, name: string): Promise<void>
  }
}

const MAX_COPIED_BYTES = 16_777_216

async function offerDownload(path: string, name: string): Promise<string> {
  const file = await readFile(path)
  // Copies the file, because a log may grow during the download and spoil it. Doesn't copy large files: they are
  // databases, which don't grow, and a copy could fill the memory.
  const content = file.size > MAX_COPIED_BYTES ? file : new Blob([await file.arrayBuffer()])
  const link = document.createElement('a')
  link.href = URL.createObjectURL(content)
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000)
  return name
}

export function createFiles(): FilesService {
  const callWorker = createWorkerCaller(
    new Worker(new URL('./files-worker.ts', import.meta.url), { type: 'module' }),
  )
  return {
    list: (folder) => callWorker('list', folder),
    size: (path) => callWorker('size', path),
    readText: (path) => callWorker('readText', path),
    append: (path, text) => callWorker('append', path, text),
    move: (from, to) => callWorker('move', from, to),
    remove: (path) => callWorker('remove', path),
    removeAll: () => callWorker('removeAll'),
    offerDownload,
  }
}
