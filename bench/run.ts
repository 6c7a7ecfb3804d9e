/** `npm run bench`: what the application takes in a real browser, on the storage that doctors use. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { buildIfNeeded } from '../scripts/build'
import { findOrInstallChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { measureGuards } from './guards'
import { measureStart } from './start'
import { measureSynchronisation } from './synchronisation'
import { measureTap } from './tap'

const serve = async (build: 'application' | 'workbench', port = 0) =>
  startHost({ folder: await buildIfNeeded(build), port, allowedOrigins: [] })
const application = await serve('application')
const workbench = await serve('workbench')
// A profile on disk: a private window would keep the database in memory.
const profile = mkdtempSync(join(tmpdir(), 'bench-'))
const context = await chromium.launchPersistentContext(profile, {
  executablePath: findOrInstallChromium(),
  locale: 'zh-CN',
})

const page = await context.newPage()
await page.goto(workbench.url)
await page.waitForFunction(() => window.workbench)
const inserts = await page.evaluate(() => window.workbench.measureInserts())
const merges = await page.evaluate(() => window.workbench.measureMerges())
const firstPages = await page.evaluate(() => window.workbench.measureFirstPages())
await page.evaluate(() => window.workbench.logIn())
await page.close()
await workbench.close()
// On the same port the application finds the workbench's database.
const withVisits = await serve('application', workbench.port)
const tap = await measureTap(context, withVisits.url)
await withVisits.close()
const download = await measureSynchronisation(await buildIfNeeded('application'))
const start = await measureStart(context, application)
const guards = await measureGuards()

await context.close()
rmSync(profile, { recursive: true })

const row = (ms: number, bare?: number) => ({
  ms: Math.round(ms),
  ...(bare && { ratio: Math.round((ms / bare) * 100) / 100 }),
})
/** What inserting as many records takes, bare. */
const insertsOf = (rows: number) => (inserts.bare * rows) / 10_000
console.table({
  'insert 10,000 records, bare': row(inserts.bare),
  'insert 10,000 records, model layer': row(inserts.layer, inserts.bare),
  'insert 10,000 archives, bare': row(merges.bare),
  'merge 10,000 archives, all changed': row(merges.changed, merges.bare),
  'merge 10,000 archives, none changed': row(merges.unchanged, merges.bare),
  ...Object.fromEntries(
    Object.entries(firstPages).map(([asked, { bare, list }]) => [`first page of ${asked}`, row(list, bare)]),
  ),
  'tap to rows, 100,000 archives': row(tap),
  'start to usable page, offline': row(start),
  'the same without guards': row(guards.without.start),
  'the same with them': row(guards.with.start, guards.without.start),
  'an hour open, processor six times slower, without guards': row(guards.without.hour),
  'the same hour with them': row(guards.with.hour),
  [`first synchronisation, ${download.rows} records`]: row(download.first, insertsOf(download.rows)),
  'longest wait for a tap meanwhile': row(download.longestWait),
  'a synchronisation that changes nothing': row(download.again, insertsOf(download.rows)),
  'the answers to its requests alone': row(download.answers),
})
