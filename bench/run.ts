/** `npm run bench`: what the application takes in a real browser, on the storage that doctors use. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { buildIfNeeded } from '../scripts/build'
import { provideChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { measureStart } from './start'
import { measureTap } from './tap'

const serve = async (build: 'application' | 'workbench', port = 0) =>
  startHost({ folder: await buildIfNeeded(build), port, allowedOrigins: [] })
const application = await serve('application')
const workbench = await serve('workbench')
// A profile on disk: a private window would keep the database in memory.
const profile = mkdtempSync(join(tmpdir(), 'bench-'))
const context = await chromium.launchPersistentContext(profile, { executablePath: provideChromium() })

const page = await context.newPage()
await page.goto(workbench.url)
await page.waitForFunction(() => window.workbench)
const inserts = await page.evaluate(() => window.workbench.measureInserts())
const firstPage = await page.evaluate(() => window.workbench.measureFirstPage())
await page.evaluate(() => window.workbench.logIn())
await page.close()
await workbench.close()
// On the same port the application finds the workbench's database.
const withVisits = await serve('application', workbench.port)
const tap = await measureTap(context, withVisits.url)
await withVisits.close()
const start = await measureStart(context, application)

await context.close()
rmSync(profile, { recursive: true })

const hundredths = (value: number) => Math.round(value * 100) / 100
console.table({
  'insert 10,000 records, bare': { ms: Math.round(inserts.bare), ratio: 1 },
  'insert 10,000 records, model layer': {
    ms: Math.round(inserts.layer),
    ratio: hundredths(inserts.layer / inserts.bare),
  },
  'first page of 50,000 visits, bare': { ms: Math.round(firstPage.bare), ratio: 1 },
  'first page of 50,000 visits, list': {
    ms: Math.round(firstPage.list),
    ratio: hundredths(firstPage.list / firstPage.bare),
  },
  'tap to rows, 50,000 visits': { ms: Math.round(tap) },
  'start to usable page, offline': { ms: Math.round(start) },
})
