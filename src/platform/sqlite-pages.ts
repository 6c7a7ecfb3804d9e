/**
 * Reads rows directly from the pages of a SQLite file. SQLite itself gives up a whole table if one interior page is
 * damaged, and the whole database if the definition of a table is damaged. The file format is documented and stable.
 */
import type { RawFile } from './sqlite-engine'

export type SqliteValue = string | number | bigint | Uint8Array | null

export interface SalvagedRow {
  id: number
  values: SqliteValue[]
}

const FILE_HEADER_BYTES = 100
/** The first byte of a table's page. Interior pages point to other pages, and leaf pages contain the rows. */
const INTERIOR_PAGE_TYPE = 5
const LEAF_PAGE_TYPE = 13
/** Serial types 8 and 9 are the numbers 0 and 1. Those from 12 on are texts and blobs, and contain the size. */
const BYTES_BY_SERIAL_TYPE = [0, 1, 2, 3, 4, 6, 8, 8, 0, 0]

const utf8Decoder = new TextDecoder('utf-8', { ignoreBOM: true })

/** Reads SQLite's variable-length integers, one after the other. */
function createVarintReader(view: DataView, at = 0) {
  const reader = {
    at,
    next() {
      let number = 0
      for (let length = 1; length < 9; length++) {
        const byte = view.getUint8(reader.at++)
        number = number * 128 + (byte & 127)
        if (byte < 128) return number
      }
      return number * 256 + view.getUint8(reader.at++)
    },
  }
  return reader
}

function readColumnValue(view: DataView, serialType: number, at: number, size: number): SqliteValue {
  if (serialType === 0) return null
  if (serialType === 6) return view.getBigInt64(at)
  if (serialType === 7) return view.getFloat64(at)
  if (serialType === 8 || serialType === 9) return serialType - 8
  if (serialType >= 12) {
    const bytes = new Uint8Array(view.buffer, view.byteOffset + at, size)
    return serialType % 2 ? utf8Decoder.decode(bytes) : bytes
  }
  let number = view.getInt8(at)
  for (let i = 1; i < size; i++) number = number * 256 + view.getUint8(at + i)
  return number
}

function readRecordValues(record: DataView): SqliteValue[] {
  const headerReader = createVarintReader(record)
  const values: SqliteValue[] = []
  const headerSize = headerReader.next()
  for (let at = headerSize; headerReader.at < headerSize; ) {
    const serialType = headerReader.next()
    const size = BYTES_BY_SERIAL_TYPE[serialType] ?? Math.floor((serialType - 12) / 2)
    values.push(readColumnValue(record, serialType, at, size))
    at += size
  }
  return values
}

/** Returns undefined if `read` reaches beyond its page, which happens only with damaged pages. */
function ignoreRangeError<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch (error) {
    if (error instanceof RangeError) return undefined
    throw error
  }
}

export type DatabasePages = ReturnType<typeof openDatabasePages>

/** `defaultPageSize` is used if the file's header is damaged. */
export function openDatabasePages(file: RawFile, defaultPageSize = 8_192) {
  const fileHeader = file.read(0, FILE_HEADER_BYTES)
  const isHeaderIntact = utf8Decoder.decode(fileHeader).startsWith('SQLite format 3\0')
  // The header stores 65,536 as 1, because the field has only two bytes.
  const storedPageSize = fileHeader.getUint16(16) === 1 ? 65_536 : fileHeader.getUint16(16)
  const pageSize = isHeaderIntact ? storedPageSize : defaultPageSize
  const pageCount = Math.floor(file.size / pageSize)

  function readPage(pageNumber: number): DataView {
    if (pageNumber < 1 || pageNumber > pageCount) throw new RangeError(`There is no page ${pageNumber}`)
    return file.read((pageNumber - 1) * pageSize, pageSize)
  }

  /** The first page begins with the file header. */
  const getPageHeaderStart = (page: number) => (page === 1 ? FILE_HEADER_BYTES : 0)

  function getCellPositions(pageNumber: number, view: DataView): number[] {
    const headerStart = getPageHeaderStart(pageNumber)
    const firstCellPointerPosition =
      headerStart + (view.getUint8(headerStart) === INTERIOR_PAGE_TYPE ? 12 : 8)
    return Array.from({ length: view.getUint16(headerStart + 3) }, (_, cell) =>
      view.getUint16(firstCellPointerPosition + cell * 2),
    )
  }

  /** Returns the bytes of a record, including those that continue on overflow pages. */
  function readRecord(pageView: DataView, at: number, length: number): DataView {
    if (length > file.size) throw new RangeError('The record is larger than the file')
    const [maxBytesOnFirstPage, overflowPageBytes] = [pageSize - 35, pageSize - 4]
    const minBytesOnFirstPage = Math.floor(((pageSize - 12) * 32) / 255) - 23
    // SQLite prefers to fill the overflow pages completely, if the rest of the record fits on the first page.
    const bytesBesideFullOverflowPages =
      minBytesOnFirstPage + ((length - minBytesOnFirstPage) % overflowPageBytes)
    const byteCountOnFirstPage =
      length <= maxBytesOnFirstPage
        ? length
        : bytesBesideFullOverflowPages <= maxBytesOnFirstPage
          ? bytesBesideFullOverflowPages
          : minBytesOnFirstPage
    if (byteCountOnFirstPage === length) return new DataView(pageView.buffer, at, length)
    const record = new Uint8Array(length)
    record.set(new Uint8Array(pageView.buffer, at, byteCountOnFirstPage))
    let nextOverflowPage = pageView.getUint32(at + byteCountOnFirstPage)
    for (let copiedBytes = byteCountOnFirstPage; copiedBytes < length; copiedBytes += overflowPageBytes) {
      const overflowPage = readPage(nextOverflowPage)
      record.set(
        new Uint8Array(overflowPage.buffer, 4, Math.min(overflowPageBytes, length - copiedBytes)),
        copiedBytes,
      )
      nextOverflowPage = overflowPage.getUint32(0)
    }
    return new DataView(record.buffer)
  }

  return {
    count: pageCount,
    /** Returns undefined for damaged pages and those that don't belong to a table. */
    kindOf(page: number): 'inner' | 'leaf' | undefined {
      const pageType = ignoreRangeError(() => readPage(page).getUint8(getPageHeaderStart(page)))
      return pageType === INTERIOR_PAGE_TYPE ? 'inner' : pageType === LEAF_PAGE_TYPE ? 'leaf' : undefined
    },
    /** Returns the pages to which an interior page points. */
    childrenOf(page: number): number[] {
      const pageView = readPage(page)
      const childPages = ignoreRangeError(() =>
        getCellPositions(page, pageView).map((position) => pageView.getUint32(position)),
      )
      return [...(childPages ?? []), pageView.getUint32(getPageHeaderStart(page) + 8)]
    },
    /** Returns the readable rows of a leaf page. */
    rowsOf(page: number): SalvagedRow[] {
      const pageView = readPage(page)
      const cellPositions = ignoreRangeError(() => getCellPositions(page, pageView)) ?? []
      const readRow = (position: number) => {
        const reader = createVarintReader(pageView, position)
        const [length, id] = [reader.next(), reader.next()]
        return { id, values: readRecordValues(readRecord(pageView, reader.at, length)) }
      }
      const rows = cellPositions.flatMap((position) => ignoreRangeError(() => readRow(position)) ?? [])
      // Damaged pages that contain only zeros read like rows without columns.
      return rows.filter(({ values }) => values.length > 0)
    },
    /** Returns the pages on SQLite's free list, which still contain deleted rows. */
    unused(): Set<number> {
      const freePages = new Set<number>()
      let trunkPage = isHeaderIntact ? fileHeader.getUint32(32) : 0
      while (trunkPage && !freePages.has(trunkPage)) {
        freePages.add(trunkPage)
        const pageView = ignoreRangeError(() => readPage(trunkPage))
        const leafCount = Math.min(pageView?.getUint32(4) ?? 0, pageSize / 4 - 2)
        for (let i = 0; i < leafCount; i++) freePages.add(pageView!.getUint32(8 + i * 4))
        trunkPage = pageView?.getUint32(0) ?? 0
      }
      return freePages
    },
  }
}
