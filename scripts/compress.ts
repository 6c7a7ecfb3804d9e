/** Writes compressed copies beside a build's files. If the host compressed them, it would start much later. */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, gzip } from 'node:zlib'
import { encodings } from '../server/files'

const compressors = { br: promisify(brotliCompress), gzip: promisify(gzip) }
const COMPRESSIBLE_FILE_PATTERN = /\.(css|html|js|json|mjs|svg|wasm|webmanifest)$/

export async function compressFiles(folder: string): Promise<void> {
  const fileNames = (await readdir(folder, { recursive: true })).filter((name) =>
    COMPRESSIBLE_FILE_PATTERN.test(name),
  )
  await Promise.all(
    fileNames.map(async (name) => {
      const path = join(folder, name)
      const body = await readFile(path)
      await Promise.all(
        encodings.map(async (encoding) =>
          writeFile(path + encoding.ending, await compressors[encoding.name](body)),
        ),
      )
    }),
  )
}
