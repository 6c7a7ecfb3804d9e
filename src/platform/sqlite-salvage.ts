/** Builds a database anew from what can still be read of a damaged one. */
import type { Database, PreparedStatement } from '@sqlite.org/sqlite-wasm'
import type { DatabaseStructure } from './index'
import { queryRows, type RawFile, toBoundValue } from './sqlite-engine'
import { openDatabasePages, type Pages, type SalvagedRow, type Value } from './sqlite-pages'

type Definition = DatabaseStructure['definitions'][number]

const FIRST_PAGE = 1
/** SQLite's answer to a statement that makes no sense. */
const NOT_UNDERSTOOD = 1

const quote = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`

/** Where a table begins is known best by the file itself, how it is defined by what was kept of a sound one. */
function combine(own: Definition[], kept: readonly Definition[]): Definition[] {
  const placeOf = new Map(own.map(({ name, rootPage }) => [name, rootPage]))
  const names = new Set(kept.map(({ name }) => name))
  return [
    ...kept.map((one) => ({ ...one, rootPage: placeOf.get(one.name) ?? one.rootPage })),
    ...own.filter(({ name }) => !names.has(name)),
  ]
}

/** False for a definition that is damaged. Every other failure, as a full device, ends it all. */
function create(db: Database, { sql }: Definition): boolean {
  try {
    db.exec(sql)
    return true
  } catch (error) {
    if (error instanceof Error && 'resultCode' in error && error.resultCode === NOT_UNDERSTOOD) return false
    throw error
  }
}

function openTable(db: Database, { name, rootPage }: Definition) {
  const columns = queryRows(db, 'SELECT name, type, pk FROM pragma_table_info(?)', [name]).map((column) => ({
    name: quote(column.name),
    isText: /char|text/i.test(String(column.type)),
    isRowId: column.pk === 1 && column.type === 'INTEGER',
  }))
  /** Rows from before a table got its last columns lack them. */
  const inserts = new Map<number, PreparedStatement>()
  const insertOf = (width: number) => {
    const known = inserts.get(width)
    if (known) return known
    const names = [...columns.slice(0, width).map((column) => column.name), 'rowid']
    const places = names.map(() => '?').join()
    const insert = db.prepare(`INSERT OR IGNORE INTO ${quote(name)} (${names}) VALUES (${places})`)
    inserts.set(width, insert)
    return insert
  }
  const table = {
    rootPage,
    /** How many values are unusual in their columns. No row of this table has one that its column can't hold. */
    oddities(values: Value[]): number {
      if (values.length > columns.length) return Infinity
      let odd = columns.length - values.length
      for (const [i, value] of values.entries()) {
        const { isText, isRowId } = columns[i]!
        const isNumber = typeof value === 'number' || typeof value === 'bigint'
        if (isRowId ? value !== null : isText && isNumber) return Infinity
        if (!isText && typeof value === 'string') odd++
      }
      return odd
    },
    /** False for a row that damage has made up. */
    add({ id, values }: SalvagedRow): boolean {
      if (table.oddities(values) === Infinity) return false
      insertOf(values.length)
        .bind([...values, id].map(toBoundValue))
        .stepReset()
      return true
    },
    close() {
      for (const insert of inserts.values()) insert.finalize()
    },
  }
  return table
}

type Table = ReturnType<typeof openTable>

/** Which pages hold rows, and where the table of each begins. */
function mapPages(pages: Pages) {
  const unused = pages.unused()
  const kinds = Array.from({ length: pages.count + 1 }, (_, page) =>
    page && !unused.has(page) ? pages.kindOf(page) : undefined,
  )
  const pagesOf = (kind: 'inner' | 'leaf') => [...kinds.keys()].filter((page) => kinds[page] === kind)
  const above = new Map<number, number>()
  const withGap: number[] = []
  for (const page of pagesOf('inner')) {
    for (const child of pages.childrenOf(page)) {
      if (kinds[child]) above.set(child, page)
      else withGap.push(page)
    }
  }
  const rootOf = (page: number) => {
    const way = new Set([page])
    for (let next = above.get(page); next && !way.has(next); next = above.get(next)) way.add(next)
    return [...way].at(-1)!
  }
  const damaged = new Set(withGap.map(rootOf))
  return {
    leaves: pagesOf('leaf').map((page) => ({ page, root: rootOf(page) })),
    isWhole: (root: number) => !!kinds[root] && !above.has(root) && !damaged.has(root),
  }
}

/** What the file says of its own tables and indexes. */
const readDefinition = ({ values: [type, name, , rootPage, sql] }: SalvagedRow): Definition => ({
  type: String(type),
  name: String(name),
  rootPage: Number(rootPage),
  sql: String(sql ?? ''),
})

/** A page to which no way leads any more tells by its rows whose it is. */
function recognise(rows: SalvagedRow[], tables: Table[]): Table | undefined {
  const oddities = (table: Table) => rows.reduce((sum, { values }) => sum + table.oddities(values), 0)
  const [best] = tables
    .map((table) => ({ table, odd: oddities(table) }))
    .filter(({ odd }) => odd < Infinity)
    .sort((a, b) => a.odd - b.odd)
  return best?.table
}

/**
 * All or nothing, into an empty database, with the indexes and triggers made anew. Answers how many rows could be read.
 * Of the damaged file only the pages are read: SQLite would refuse to work with one that has a damaged definition.
 */
export function copyReadableRows(from: RawFile, to: Database, kept?: DatabaseStructure): number {
  const pages = openDatabasePages(from, kept?.pageSize)
  const { leaves, isWhole } = mapPages(pages)
  const own = leaves.filter(({ root }) => root === FIRST_PAGE).flatMap(({ page }) => pages.rowsOf(page))
  const definitions = combine(own.map(readDefinition), kept?.definitions ?? [])
  const createAll = (type: string) =>
    definitions.filter(
      (one) => one.type === type && one.sql && !one.name.startsWith('sqlite') && create(to, one),
    )

  let count = 0
  to.exec('BEGIN')
  const tables = createAll('table').map((definition) => openTable(to, definition))
  const tableAt = new Map(tables.map((table) => [table.rootPage, table]))
  const incomplete = tables.filter(({ rootPage }) => !isWhole(rootPage))
  try {
    for (const { page, root } of leaves) {
      if (root === FIRST_PAGE) continue
      const rows = pages.rowsOf(page)
      const table = tableAt.get(root) ?? recognise(rows, incomplete)
      for (const row of rows) if (table?.add(row)) count++
    }
  } finally {
    for (const table of tables) table.close()
  }
  createAll('index')
  createAll('trigger')
  to.exec('COMMIT')
  return count
}
