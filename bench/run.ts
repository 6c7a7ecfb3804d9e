/** `npm run bench`: measures the application in a real browser. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { buildIfNeeded } from '../scripts/build'
import { findOrInstallChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { measureGuardCosts } from './guards'
import { measureOfflineStart } from './start'
import { measureSynchronisation } from './synchronisation'
import { measureTapToRows } from './tap'

/**
 * Port 0 lets the system choose a free port. A fixed one is passed only to reuse an earlier
 * address.
 */
const serveBuild = async (build: 'application' | 'workbench', port = 0) =>
  startHost({ folder: await buildIfNeeded(build), port, allowedOrigins: [] })
/**
 * Stays open until `measureOfflineStart` closes it. Its port differs from the workbench's, so the
 * browser gives it separate storage, without the bench's records.
 */
const applicationHost = await serveBuild('application')
const workbenchHost = await serveBuild('workbench')
// Uses a profile on disk. A private window would keep the database in memory.
const profileFolder = mkdtempSync(join(tmpdir(), 'bench-'))
/**
 * Shared by the workbench, the tap and the offline start. The measurements of synchronisation and
 * guards open browsers with their own profiles.
 */
const context = await chromium.launchPersistentContext(profileFolder, {
  executablePath: findOrInstallChromium(),
  locale: 'zh-CN',
})

const page = await context.newPage()
await page.goto(workbenchHost.url)
// The page may have loaded before its script has set `window.workbench`, which the next calls
// need.
await page.waitForFunction(() => window.workbench)
const insertTimes = await page.evaluate(() => window.workbench.measureInserts())
const mergeTimes = await page.evaluate(() => window.workbench.measureMerges())
/**
 * Has to follow `measureMerges`, which empties `profile`. This one leaves 100,000 archives there,
 * which `measureTapToRows` then opens.
 */
const firstPageTimes = await page.evaluate(() => window.workbench.measureFirstPages())
await page.evaluate(() => window.workbench.logIn())
await page.close()
// Frees the port, which the next host takes over.
await workbenchHost.close()
// Uses the workbench's port, so that the application opens the same database.
const hostWithBenchRecords = await serveBuild('application', workbenchHost.port)
const tapTime = await measureTapToRows(context, hostWithBenchRecords.url)
await hostWithBenchRecords.close()
const synchronisationTimes = await measureSynchronisation(await buildIfNeeded('application'))
/**
 * Closes `applicationHost` itself, so nothing after this line can load from it.
 */
const startDuration = await measureOfflineStart(context, applicationHost)
const guardTimes = await measureGuardCosts()

// The browser has to end before its profile is deleted, since it writes there while running.
await context.close()
rmSync(profileFolder, { recursive: true })

/**
 * With 250 ms against a reference of 200 ms, the ratio is 1.25. Without a reference, or with one
 * of 0, the column stays blank.
 */
const formatResultRow = (ms: number, referenceMs?: number) => ({
  ms: Math.round(ms),
  ...(referenceMs && { ratio: Math.round((ms / referenceMs) * 100) / 100 }),
})
/** Estimates the time for inserting that many records with the SQL statement alone. */
const estimateSqlInsertTime = (rows: number) => (insertTimes.sql * rows) / 10_000
// Each key labels a row. The ratios of synchronisation use an estimate: if 10,000 bare inserts
// take 300 ms, 55,000 records count as 1,650 ms.
console.table({
  'insert 10,000 records, bare': formatResultRow(insertTimes.sql),
  'insert 10,000 records, model layer': formatResultRow(insertTimes.layer, insertTimes.sql),
  'insert 10,000 archives, bare': formatResultRow(mergeTimes.sql),
  'merge 10,000 archives, all changed': formatResultRow(mergeTimes.changed, mergeTimes.sql),
  'merge 10,000 archives, none changed': formatResultRow(mergeTimes.unchanged, mergeTimes.sql),
  ...Object.fromEntries(
    Object.entries(firstPageTimes).map(([name, { sql: sqlTime, list: listTime }]) => [
      `first page of ${name}`,
      formatResultRow(listTime, sqlTime),
    ]),
  ),
  'tap to rows, 100,000 archives': formatResultRow(tapTime),
  'start to usable page, offline': formatResultRow(startDuration),
  'the same without guards': formatResultRow(guardTimes.without.start),
  'the same with them': formatResultRow(guardTimes.with.start, guardTimes.without.start),
  'an hour open, processor six times slower, without guards': formatResultRow(guardTimes.without.hour),
  'the same hour with them': formatResultRow(guardTimes.with.hour),
  [`first synchronisation, ${synchronisationTimes.rows} records`]: formatResultRow(
    synchronisationTimes.first,
    estimateSqlInsertTime(synchronisationTimes.rows),
  ),
  'longest wait for a tap meanwhile': formatResultRow(synchronisationTimes.longestWait),
  'a synchronisation that changes nothing': formatResultRow(
    synchronisationTimes.again,
    estimateSqlInsertTime(synchronisationTimes.rows),
  ),
  'the answers to its requests alone': formatResultRow(synchronisationTimes.answers),
})
