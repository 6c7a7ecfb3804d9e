/** Builds a new database from the readable rows of a damaged one. */
import type { Database, PreparedStatement } from '@sqlite.org/sqlite-wasm'
import type { DatabaseStructure } from './index'
import { queryRows, type RawFile, toBoundValue } from './sqlite-engine'
import { type DatabasePages, openDatabasePages, type SalvagedRow, type SqliteValue } from './sqlite-pages'

type SchemaDefinition = DatabaseStructure['definitions'][number]

const SCHEMA_ROOT_PAGE = 1
/** `SQLITE_ERROR`, which SQLite reports for invalid SQL. */
const INVALID_SQL_CODE = 1

const quoteName = (name: unknown) => `"${String(name).replaceAll('"', '""')}"`

/** Takes definitions from the backup if it has them, but root pages from the file itself, which is more recent. */
function mergeDefinitions(
  fileDefinitions: SchemaDefinition[],
  backupDefinitions: readonly SchemaDefinition[],
): SchemaDefinition[] {
  const rootPageByName = new Map(fileDefinitions.map(({ name, rootPage }) => [name, rootPage]))
  const backedUpNames = new Set(backupDefinitions.map(({ name }) => name))
  return [
    ...backupDefinitions.map((definition) => ({
      ...definition,
      rootPage: rootPageByName.get(definition.name) ?? definition.rootPage,
    })),
    ...fileDefinitions.filter(({ name }) => !backedUpNames.has(name)),
  ]
}

/** Returns false if the definition is damaged. Other errors, such as a full device, are thrown. */
function createSchemaObjectIfValid(db: Database, { sql }: SchemaDefinition): boolean {
  try {
    db.exec(sql)
    return true
  } catch (error) {
    if (error instanceof Error && 'resultCode' in error && error.resultCode === INVALID_SQL_CODE) return false
    throw error
  }
}

function createTableWriter(db: Database, { name, rootPage }: SchemaDefinition) {
  const columns = queryRows(db, 'SELECT name, type, pk FROM pragma_table_info(?)', [name]).map((column) => ({
    name: quoteName(column.name),
    isText: /char|text/i.test(String(column.type)),
    isRowId: column.pk === 1 && column.type === 'INTEGER',
  }))
  /** One statement for each number of values: rows that were saved before a column was added have fewer. */
  const insertByColumnCount = new Map<number, PreparedStatement>()
  const prepareInsert = (columnCount: number) => {
    const cachedInsert = insertByColumnCount.get(columnCount)
    if (cachedInsert) return cachedInsert
    const columnNames = [...columns.slice(0, columnCount).map((column) => column.name), 'rowid']
    const placeholders = columnNames.map(() => '?').join()
    const insertStatement = db.prepare(
      `INSERT OR IGNORE INTO ${quoteName(name)} (${columnNames}) VALUES (${placeholders})`,
    )
    insertByColumnCount.set(columnCount, insertStatement)
    return insertStatement
  }
  const tableWriter = {
    rootPage,
    /**
     * Returns how many values are missing or look unusual for their columns. Infinity means that the row can't belong to
     * this table.
     */
    oddities(values: SqliteValue[]): number {
      if (values.length > columns.length) return Infinity
      let oddValueCount = columns.length - values.length
      for (const [i, value] of values.entries()) {
        const { isText, isRowId } = columns[i]!
        const isNumber = typeof value === 'number' || typeof value === 'bigint'
        if (isRowId ? value !== null : isText && isNumber) return Infinity
        if (!isText && typeof value === 'string') oddValueCount++
      }
      return oddValueCount
    },
    /** Returns false for a row that can't belong to this table. */
    add({ id, values }: SalvagedRow): boolean {
      if (tableWriter.oddities(values) === Infinity) return false
      prepareInsert(values.length)
        .bind([...values, id].map(toBoundValue))
        .stepReset()
      return true
    },
    close() {
      for (const insert of insertByColumnCount.values()) insert.finalize()
    },
  }
  return tableWriter
}

type TableWriter = ReturnType<typeof createTableWriter>

/**
 * Finds the pages with rows, and for each the root page of its table. `isWhole` returns true if none of a table's pages
 * is missing.
 */
function findTablePages(pages: DatabasePages) {
  const unusedPages = pages.unused()
  const kindByPage = Array.from({ length: pages.count + 1 }, (_, page) =>
    page && !unusedPages.has(page) ? pages.kindOf(page) : undefined,
  )
  const findPages = (kind: 'inner' | 'leaf') =>
    [...kindByPage.keys()].filter((page) => kindByPage[page] === kind)
  const parentByPage = new Map<number, number>()
  const pagesWithLostChildren: number[] = []
  for (const page of findPages('inner')) {
    for (const child of pages.childrenOf(page)) {
      if (kindByPage[child]) parentByPage.set(child, page)
      else pagesWithLostChildren.push(page)
    }
  }
  const findRootPage = (page: number) => {
    const visitedPages = new Set([page])
    for (
      let parent = parentByPage.get(page);
      parent && !visitedPages.has(parent);
      parent = parentByPage.get(parent)
    )
      visitedPages.add(parent)
    return [...visitedPages].at(-1)!
  }
  const incompleteRoots = new Set(pagesWithLostChildren.map(findRootPage))
  return {
    leaves: findPages('leaf').map((page) => ({ page, root: findRootPage(page) })),
    isWhole: (root: number) => !!kindByPage[root] && !parentByPage.has(root) && !incompleteRoots.has(root),
  }
}

/** Turns a row of SQLite's schema table into a definition. */
const toSchemaDefinition = ({ values: [type, name, , rootPage, sql] }: SalvagedRow): SchemaDefinition => ({
  type: String(type),
  name: String(name),
  rootPage: Number(rootPage),
  sql: String(sql ?? ''),
})

/** Finds the table whose columns fit the rows best, for a page that has lost its connection to the root page. */
function findTableOfRows(rows: SalvagedRow[], tables: TableWriter[]): TableWriter | undefined {
  const countMismatchedValues = (table: TableWriter) =>
    rows.reduce((sum, { values }) => sum + table.oddities(values), 0)
  const [bestMatch] = tables
    .map((table) => ({ table, odd: countMismatchedValues(table) }))
    .filter(({ odd }) => odd < Infinity)
    .sort((a, b) => a.odd - b.odd)
  return bestMatch?.table
}

/**
 * Copies all readable rows into an empty database, in one transaction, and recreates indexes and triggers. Returns the
 * number of rows. Reads the damaged file page by page, because SQLite refuses to open a database with a damaged
 * definition.
 */
export function copyReadableRows(
  damagedFile: RawFile,
  targetDb: Database,
  backupStructure?: DatabaseStructure,
): number {
  const pages = openDatabasePages(damagedFile, backupStructure?.pageSize)
  const { leaves, isWhole } = findTablePages(pages)
  const schemaRows = leaves
    .filter(({ root }) => root === SCHEMA_ROOT_PAGE)
    .flatMap(({ page }) => pages.rowsOf(page))
  const definitions = mergeDefinitions(schemaRows.map(toSchemaDefinition), backupStructure?.definitions ?? [])
  const createSchemaObjects = (type: string) =>
    definitions.filter(
      (definition) =>
        definition.type === type &&
        definition.sql &&
        !definition.name.startsWith('sqlite') &&
        createSchemaObjectIfValid(targetDb, definition),
    )

  let copiedRows = 0
  targetDb.exec('BEGIN')
  const tableWriters = createSchemaObjects('table').map((definition) =>
    createTableWriter(targetDb, definition),
  )
  const tableWriterByRoot = new Map(tableWriters.map((table) => [table.rootPage, table]))
  const incompleteTables = tableWriters.filter(({ rootPage }) => !isWhole(rootPage))
  try {
    for (const { page, root } of leaves) {
      if (root === SCHEMA_ROOT_PAGE) continue
      const rows = pages.rowsOf(page)
      const table = tableWriterByRoot.get(root) ?? findTableOfRows(rows, incompleteTables)
      for (const row of rows) if (table?.add(row)) copiedRows++
    }
  } finally {
    for (const table of tableWriters) table.close()
  }
  createSchemaObjects('index')
  createSchemaObjects('trigger')
  targetDb.exec('COMMIT')
  return copiedRows
}
