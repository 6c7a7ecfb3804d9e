/** `npm run bench`: what the application takes in a real browser, on the storage that doctors use. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { buildIfNeeded } from '../scripts/build'
import { provideChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { measureInserts } from './inserts'
import { measureStart } from './start'

const serve = async (build: 'application' | 'workbench') =>
  startHost({ folder: await buildIfNeeded(build), port: 0, allowedOrigins: [] })
const application = await serve('application')
const workbench = await serve('workbench')
// A profile on disk: a private window would keep the database in memory.
const profile = mkdtempSync(join(tmpdir(), 'bench-'))
const context = await chromium.launchPersistentContext(profile, { executablePath: provideChromium() })

const page = await context.newPage()
await page.goto(workbench.url)
await page.waitForFunction(() => window.workbench)
const inserts = await measureInserts(page)
await page.close()
await workbench.close()
const start = await measureStart(context, application)

await context.close()
rmSync(profile, { recursive: true })

const ms = (value: number) => `${Math.round(value)} ms`
console.table({
  'insert 10,000 records, bare': { time: ms(inserts.bare) },
  'insert 10,000 records, model layer': {
    time: ms(inserts.layer),
    ratio: (inserts.layer / inserts.bare).toFixed(2),
  },
  'start to usable page, offline': { time: ms(start) },
})
