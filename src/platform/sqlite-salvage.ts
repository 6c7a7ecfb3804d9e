/** Gets out of a damaged database what can still be read. */
import type { Database } from '@sqlite.org/sqlite-wasm'
import { queryRows, toBind } from './sqlite-engine'

const CORRUPT = 11

/** False when the work met damage. Every other failure, as a full device, ends it all. */
function metNoDamage(work: () => void): boolean {
  try {
    work()
    return true
  } catch (error) {
    const code = error instanceof Error && 'resultCode' in error ? Number(error.resultCode) : 0
    // The lower byte tells the kind of an error.
    if ((code & 0xff) === CORRUPT) return false
    throw error
  }
}

type Value = Parameters<typeof toBind>[0]

const quote = (name: string) => `"${name.replaceAll('"', '""')}"`

/** Hands over row after row, until the last or the first that is damaged. */
function readRows(db: Database, sql: string, values: Value[], use: (row: Value[]) => void): boolean {
  return metNoDamage(() => {
    const statement = db.prepare(sql)
    try {
      if (values.length) statement.bind(values.map(toBind))
      while (statement.step()) use(statement.get([]) as Value[])
    } finally {
      statement.finalize()
    }
  })
}

/** From both ends up to the damage. Between two damages the indexes know which rows there are. */
function copyRows(from: Database, to: Database, table: string): number {
  const source = `main.${quote(table)}`
  const width = queryRows(from, 'SELECT name FROM pragma_table_info(?)', [table]).length
  const insert = to.prepare(`INSERT OR IGNORE INTO ${quote(table)} VALUES (${Array(width).fill('?').join()})`)
  const copied = new Set<Value>()
  const copy = (which: string, values: Value[] = []) =>
    readRows(from, `SELECT rowid, * FROM ${source} NOT INDEXED ${which}`, values, ([id, ...row]) => {
      if (!copied.has(id)) insert.bind(row.map(toBind)).stepReset()
      copied.add(id)
    })
  try {
    if (copy('ORDER BY rowid')) return copied.size
    copy('ORDER BY rowid DESC')
    const known = new Set<Value>()
    for (const { name } of queryRows(from, 'SELECT name FROM pragma_index_list(?)', [table]))
      readRows(from, `SELECT rowid FROM ${source} INDEXED BY ${quote(String(name))}`, [], ([id]) =>
        known.add(id),
      )
    for (const id of known) if (!copied.has(id)) copy('WHERE rowid = ?', [id])
    return copied.size
  } finally {
    insert.finalize()
  }
}

/** All or nothing, into an empty database, with the indexes and triggers made anew. Answers how many rows could be read. */
export function copyReadable(from: Database, to: Database): number {
  // Some tables can be read though the definitions of others are damaged.
  from.exec('PRAGMA writable_schema = ON')
  const definitions = (type: string) =>
    queryRows(
      from,
      `SELECT name, sql FROM sqlite_schema WHERE type = ? AND sql != '' AND name NOT LIKE 'sqlite%'`,
      [type],
    )
  let rows = 0
  to.exec('BEGIN')
  for (const { name, sql } of definitions('table')) {
    to.exec(String(sql))
    rows += copyRows(from, to, String(name))
  }
  for (const { sql } of [...definitions('index'), ...definitions('trigger')]) to.exec(String(sql))
  to.exec('COMMIT')
  return rows
}
