/** The private documents folder in the browser's own file system, which the page and its workers share. */

async function openFolder(names: string[], create: boolean): Promise<FileSystemDirectoryHandle> {
  let folder = await navigator.storage.getDirectory()
  for (const name of ['documents', ...names]) folder = await folder.getDirectoryHandle(name, { create })
  return folder
}

const split = (path: string) => path.split('/').filter(Boolean)

export const isNotFoundError = (error: unknown) =>
  error instanceof DOMException && error.name === 'NotFoundError'

export const findFolder = (path: string) => openFolder(split(path), false)

/** The folder that holds a file, and the file's name in it. */
export async function findParentFolder(path: string, create = false) {
  const names = split(path)
  const name = names.pop() ?? ''
  return { folder: await openFolder(names, create), name }
}

export async function findFile(path: string, create = false): Promise<FileSystemFileHandle> {
  const { folder, name } = await findParentFolder(path, create)
  return folder.getFileHandle(name, { create })
}

export const readFile = async (path: string) => (await findFile(path)).getFile()

/** In workers only. Adds at the end or replaces what the file held. */
export async function writeFile(
  path: string,
  pieces: Iterable<AllowSharedBufferSource>,
  mode: 'append' | 'replace',
) {
  const file = await (await findFile(path, true)).createSyncAccessHandle()
  try {
    if (mode === 'replace') file.truncate(0)
    for (const piece of pieces)
      if (file.write(piece, { at: file.getSize() }) < piece.byteLength) throw new Error('设备存储空间不足')
    file.flush()
  } finally {
    file.close()
  }
}

/**
 * In workers only, before a file is removed: Chromium takes the size of a removed one off twice, and from the next start on
 * counts gigabytes that aren't there. A small device would be full.
 */
export async function emptyFile(folder: FileSystemDirectoryHandle, name: string): Promise<void> {
  const file = await (await folder.getFileHandle(name)).createSyncAccessHandle()
  file.truncate(0)
  file.close()
}
