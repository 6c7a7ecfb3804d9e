/** The private documents folder in the browser's file system, which the page and its workers share. */

async function openFolder(names: string[], create: boolean): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory()
  for (const name of ['documents', ...names]) folder = await folder.getDirectoryHandle(name, { create })
  return folder
}

const splitPath = (path: string) => path.split('/').filter(Boolean)

export const isNotFoundError = (error: unknown) =>
  error instanceof DOMException && error.name === 'NotFoundError'

export const findFolder = (path: string) => openFolder(splitPath(path), false)

/** Returns the folder that contains a file, and the file's name. */
export async function findParentFolder(path: string, create = false) {
  const names = splitPath(path)
  const name = names.pop() ?? ''
  return { folder: await openFolder(names, create), name }
}

export async function findFile(path: string, create = false): Promise<FileSystemFileHandle> {
  const { folder, name } = await findParentFolder(path, create)
  return folder.getFileHandle(name, { create })
}

export const readFile = async (path: string) => (await findFile(path)).getFile()

/** Works only in workers, because pages have no `createSyncAccessHandle`. */
export async function writeFile(
  path: string,
  chunks: Iterable<AllowSharedBufferSource>,
  mode: 'append' | 'replace',
) {
  const file = await (await findFile(path, true)).createSyncAccessHandle()
  try {
    if (mode === 'replace') file.truncate(0)
    for (const chunk of chunks)
      if (file.write(chunk, { at: file.getSize() }) < chunk.byteLength) throw new Error('设备存储空间不足')
    file.flush()
  } finally {
    file.close()
  }
}

/**
 * Call this before deleting a file: Chromium subtracts the size of a deleted file twice. After the next start it then
 * counts gigabytes that don't exist, and a small device seems full. Works only in workers.
 */
export async function truncateFile(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  const file = await (await folder.getFileHandle(name)).createSyncAccessHandle()
  file.truncate(0)
  file.close()
}
