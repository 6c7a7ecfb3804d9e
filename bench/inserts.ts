/** 10,000 follow-ups in lists of 100, as a download brings them: through the model layer, and the bare statement. */
import type { Page } from '@playwright/test'

export interface InsertTimes {
  layer: number
  bare: number
}

export function measureInserts(page: Page): Promise<InsertTimes> {
  return page.evaluate(async () => {
    const { addModel, connection, platform, sqlModel } = window.workbench
    const { name } = connection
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
    const columns = Object.keys(lists[0]![0]!)
    const insert = `INSERT INTO followUp (${columns.join()}) VALUES (${columns.map(() => '?').join()})`

    async function bare() {
      for (const list of lists) {
        await platform.sqlite.run(name, 'BEGIN')
        await platform.sqlite.runMany(name, insert, list.map(Object.values))
        await platform.sqlite.run(name, 'COMMIT')
      }
    }
    async function layer() {
      for (const list of lists) await addModel('followUp', list)
    }
    async function time(write: () => Promise<void>) {
      await platform.sqlite.run(name, 'DELETE FROM followUp')
      const start = performance.now()
      await write()
      const elapsed = performance.now() - start
      const [{ rows } = { rows: 0 }] = await sqlModel<{ rows: number }>(
        'SELECT count(*) AS rows FROM followUp',
      )
      if (rows !== 10_000) throw new Error(`${rows} rows instead of 10,000`)
      return elapsed
    }

    const times = { layer: [] as number[], bare: [] as number[] }
    for (let round = 0; round < 5; round++) {
      times.bare.push(await time(bare))
      times.layer.push(await time(layer))
    }
    const median = (values: number[]) => values.sort((a, b) => a - b)[2]!
    return { layer: median(times.layer), bare: median(times.bare) }
  })
}
