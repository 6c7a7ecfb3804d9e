/** Puts smaller copies of a build's files beside them: doing it well takes too long for the host's start. */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, gzip } from 'node:zlib'
import { encodings } from '../server/files'

const compress = { br: promisify(brotliCompress), gzip: promisify(gzip) }
const COMPRESSIBLE = /\.(css|html|js|json|mjs|svg|wasm|webmanifest)$/

export async function compressFiles(folder: string): Promise<void> {
  const names = (await readdir(folder, { recursive: true })).filter((name) => COMPRESSIBLE.test(name))
  await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name)
      const body = await readFile(path)
      await Promise.all(
        encodings.map(async (encoding) =>
          writeFile(path + encoding.ending, await compress[encoding.name](body)),
        ),
      )
    }),
  )
}
