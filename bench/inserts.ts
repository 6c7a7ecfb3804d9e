/** Measures inserting 10,000 visits in lists of 100: with the SQL statement alone, and through the model layer. */
import { addModel, sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { platform } from '@/platform'
import { median } from './median'

const MEASUREMENT_ROUNDS = 5

/**
 * The rows are built once at load, so `JSON.stringify` isn't part of the measured time. Each list
 * holds the same 100 ID numbers, ending in 1000 to 1099, and is dated a day after the previous
 * list, so no resident has two visits with one `followupDate`.
 */
const visitLists = Array.from({ length: 100 }, (_, list) =>
  Array.from({ length: 100 }, (_, row) => ({
    residentName: '王秀英',
    certNumId: `33010619520308${1000 + row}`,
    followupDate: 1_770_000_000_000 + list * 86_400_000,
    lastTime: 1_770_000_000_000,
    uploadStatus: '已上传',
    is_deleted: 0,
    type: 1,
    data: JSON.stringify({ list, row, text: '一般情况良好，按时服药。'.repeat(30) }),
  })),
)

async function insertWithSql(): Promise<void> {
  // Names come from the first row and values from `Object.values`, so each row must have its keys
  // in the same order. The literal above ensures that.
  const columns = Object.keys(visitLists[0]![0]!)
  const insertStatement = `INSERT INTO followUp (${columns.join()}) VALUES (${columns.map(() => '?').join()})`
  for (const list of visitLists) {
    // Each list gets its own transaction, which makes 100 commits a round. Without it, SQLite
    // would commit after each inserted row.
    await platform.sqlite.run(currentDatabase.name, 'BEGIN')
    await platform.sqlite.runMany(currentDatabase.name, insertStatement, list.map(Object.values))
    await platform.sqlite.run(currentDatabase.name, 'COMMIT')
  }
}

async function insertThroughModelLayer(): Promise<void> {
  for (const list of visitLists) await addModel('followUp', list)
}

/**
 * Emptying the table and counting its rows stay outside the timer. The count rejects an insert
 * that lost or doubled rows.
 */
async function measureInsert(insert: () => Promise<void>): Promise<number> {
  await platform.sqlite.run(currentDatabase.name, 'DELETE FROM followUp')
  const start = performance.now()
  await insert()
  const elapsed = performance.now() - start
  const [countRow] = await sqlModel<{ rows: number }>('SELECT count(*) AS rows FROM followUp')
  if (countRow?.rows !== 10_000) throw new Error(`${countRow?.rows} rows instead of 10,000`)
  return elapsed
}

/** Returns the medians of several rounds, in milliseconds. Both variants take turns. */
export async function measureInserts(): Promise<{ sql: number; layer: number }> {
  const sqlTimes: number[] = []
  const modelLayerTimes: number[] = []
  for (let round = 0; round < MEASUREMENT_ROUNDS; round++) {
    sqlTimes.push(await measureInsert(insertWithSql))
    modelLayerTimes.push(await measureInsert(insertThroughModelLayer))
  }
  return { sql: median(sqlTimes), layer: median(modelLayerTimes) }
}
