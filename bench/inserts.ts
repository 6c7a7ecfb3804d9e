/** 10,000 follow-ups in lists of 100, as a download brings them: the bare statement, and through the model layer. */
import { addModel, sqlModel } from '@/database/connection'
import { currentDatabase } from '@/database/operations'
import { platform } from '@/platform'
import { median } from './middle'

const ROUNDS = 5

const lists = Array.from({ length: 100 }, (_, list) =>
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

async function insertBare(): Promise<void> {
  const columns = Object.keys(lists[0]![0]!)
  const insert = `INSERT INTO followUp (${columns.join()}) VALUES (${columns.map(() => '?').join()})`
  for (const list of lists) {
    await platform.sqlite.run(currentDatabase.name, 'BEGIN')
    await platform.sqlite.runMany(currentDatabase.name, insert, list.map(Object.values))
    await platform.sqlite.run(currentDatabase.name, 'COMMIT')
  }
}

async function insertThroughLayer(): Promise<void> {
  for (const list of lists) await addModel('followUp', list)
}

async function time(insert: () => Promise<void>): Promise<number> {
  await platform.sqlite.run(currentDatabase.name, 'DELETE FROM followUp')
  const start = performance.now()
  await insert()
  const elapsed = performance.now() - start
  const [found] = await sqlModel<{ rows: number }>('SELECT count(*) AS rows FROM followUp')
  if (found?.rows !== 10_000) throw new Error(`${found?.rows} rows instead of 10,000`)
  return elapsed
}

/** In milliseconds, the middle one of several rounds in turn. */
export async function measureInserts(): Promise<{ bare: number; layer: number }> {
  const bare: number[] = []
  const layer: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await time(insertBare))
    layer.push(await time(insertThroughLayer))
  }
  return { bare: median(bare), layer: median(layer) }
}
