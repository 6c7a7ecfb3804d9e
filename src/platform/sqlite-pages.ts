/**
 * Reads rows straight from the pages of a database's file. SQLite itself gives up a whole table when a page that leads
 * to the others is damaged, and everything when a definition is. The format is documented and doesn't change.
 */
import type { RawFile } from './sqlite-engine'

export type Value = string | number | bigint | Uint8Array | null

export interface SalvagedRow {
  id: number
  values: Value[]
}

const HEADER = 100
/** What the first byte of a table's page says. */
const INNER = 5
const LEAF = 13
/** Bytes of a value by its type; the last two stand for the numbers 0 and 1. From 12 on come texts and bytes. */
const SIZES = [0, 1, 2, 3, 4, 6, 8, 8, 0, 0]

const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/** Numbers that take as many bytes as they need, one after the other. */
function numbersFrom(view: DataView, at = 0) {
  const numbers = {
    at,
    next() {
      let number = 0
      for (let length = 1; length < 9; length++) {
        const byte = view.getUint8(numbers.at++)
        number = number * 128 + (byte & 127)
        if (byte < 128) return number
      }
      return number * 256 + view.getUint8(numbers.at++)
    },
  }
  return numbers
}

function readValue(view: DataView, type: number, at: number, size: number): Value {
  if (type === 0) return null
  if (type === 6) return view.getBigInt64(at)
  if (type === 7) return view.getFloat64(at)
  if (type === 8 || type === 9) return type - 8
  if (type >= 12) {
    const bytes = new Uint8Array(view.buffer, view.byteOffset + at, size)
    return type % 2 ? decoder.decode(bytes) : bytes
  }
  let number = view.getInt8(at)
  for (let i = 1; i < size; i++) number = number * 256 + view.getUint8(at + i)
  return number
}

function readValues(record: DataView): Value[] {
  const types = numbersFrom(record)
  const values: Value[] = []
  const end = types.next()
  for (let at = end; types.at < end; ) {
    const type = types.next()
    const size = SIZES[type] ?? Math.floor((type - 12) / 2)
    values.push(readValue(record, type, at, size))
    at += size
  }
  return values
}

/** Nothing when it lies outside of its page, which only damage can do. */
function ifReadable<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (error instanceof RangeError) return undefined
    throw error
  }
}

export type Pages = ReturnType<typeof openDatabasePages>

/** `usualSize` counts when the file itself can't say how large its pages are. */
export function openDatabasePages(file: RawFile, usualSize = 8_192) {
  const header = file.read(0, HEADER)
  const isHeaderSound = decoder.decode(header).startsWith('SQLite format 3\0')
  // 65,536 doesn't fit into its place, where a 1 stands for it.
  const statedSize = header.getUint16(16) === 1 ? 65_536 : header.getUint16(16)
  const size = isHeaderSound ? statedSize : usualSize
  const count = Math.floor(file.size / size)

  function read(page: number): DataView {
    if (page < 1 || page > count) throw new RangeError(`There is no page ${page}`)
    return file.read((page - 1) * size, size)
  }

  /** The first page begins with the header of the file. */
  const startOf = (page: number) => (page === 1 ? HEADER : 0)

  function cellsOf(page: number, view: DataView): number[] {
    const start = startOf(page)
    const first = start + (view.getUint8(start) === INNER ? 12 : 8)
    return Array.from({ length: view.getUint16(start + 3) }, (_, cell) => view.getUint16(first + cell * 2))
  }

  /** What has no room beside the other rows of a page goes on elsewhere. */
  function readRecord(page: DataView, at: number, length: number): DataView {
    if (length > file.size) throw new RangeError('The record is larger than the file')
    const [most, each] = [size - 35, size - 4]
    const least = Math.floor(((size - 12) * 32) / 255) - 23
    const rest = least + ((length - least) % each)
    const local = length <= most ? length : rest <= most ? rest : least
    if (local === length) return new DataView(page.buffer, at, length)
    const record = new Uint8Array(length)
    record.set(new Uint8Array(page.buffer, at, local))
    let next = page.getUint32(at + local)
    for (let filled = local; filled < length; filled += each) {
      const more = read(next)
      record.set(new Uint8Array(more.buffer, 4, Math.min(each, length - filled)), filled)
      next = more.getUint32(0)
    }
    return new DataView(record.buffer)
  }

  return {
    count,
    /** Neither for a page that is damaged or holds something else than a table. */
    kindOf(page: number): 'inner' | 'leaf' | undefined {
      const kind = ifReadable(() => read(page).getUint8(startOf(page)))
      return kind === INNER ? 'inner' : kind === LEAF ? 'leaf' : undefined
    },
    /** The pages to which an inner one leads. */
    childrenOf(page: number): number[] {
      const view = read(page)
      const cells = ifReadable(() => cellsOf(page, view).map((cell) => view.getUint32(cell)))
      return [...(cells ?? []), view.getUint32(startOf(page) + 8)]
    },
    /** Without those that are damaged. */
    rowsOf(page: number): SalvagedRow[] {
      const view = read(page)
      const cells = ifReadable(() => cellsOf(page, view)) ?? []
      const readRow = (cell: number) => {
        const numbers = numbersFrom(view, cell)
        const [length, id] = [numbers.next(), numbers.next()]
        return { id, values: readValues(readRecord(view, numbers.at, length)) }
      }
      const rows = cells.flatMap((cell) => ifReadable(() => readRow(cell)) ?? [])
      // Where a damaged page has nothing but zeros, they read like rows without columns.
      return rows.filter(({ values }) => values.length > 0)
    },
    /** Pages that were given back and still hold what was deleted. */
    unused(): Set<number> {
      const found = new Set<number>()
      let list = isHeaderSound ? header.getUint32(32) : 0
      while (list && !found.has(list)) {
        found.add(list)
        const view = ifReadable(() => read(list))
        const length = Math.min(view?.getUint32(4) ?? 0, size / 4 - 2)
        for (let i = 0; i < length; i++) found.add(view!.getUint32(8 + i * 4))
        list = view?.getUint32(0) ?? 0
      }
      return found
    },
  }
}
