/** Measures what the guards cost on a slow tablet, by running the application with and without them. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { buildIfNeeded } from '../scripts/build'
import { findOrInstallChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { median } from './median'
import { measureOfflineStart } from './start'

const MEASUREMENT_ROUNDS = 3
const CPU_SLOWDOWN_FACTOR = 6

interface VariantTimes {
  /** From opening the address until the first page is drawn. */
  start: number
  /** How long scripts run while the application is open for an hour. */
  hour: number
}

async function measureVariant(variant: 'application' | 'unguarded'): Promise<VariantTimes> {
  const browserProfileFolder = mkdtempSync(join(tmpdir(), 'bench-'))
  const context = await chromium.launchPersistentContext(browserProfileFolder, {
    executablePath: findOrInstallChromium(),
  })
  const host = await startHost({ folder: await buildIfNeeded(variant), port: 0, allowedOrigins: [] })
  const startDuration = await measureOfflineStart(context, host)
  // `measureOfflineStart` has stopped the host, so the application opens offline.
  const page = await context.newPage()
  const cdpSession = await context.newCDPSession(page)
  await page.clock.install()
  await page.goto(host.url)
  await page.locator('main').waitFor()
  await cdpSession.send('Emulation.setCPUThrottlingRate', { rate: CPU_SLOWDOWN_FACTOR })
  await cdpSession.send('Performance.enable')
  const readScriptTime = async () => {
    const { metrics } = await cdpSession.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1_000
  }
  const scriptTimeBefore = await readScriptTime()
  await page.clock.runFor('01:00:00')
  const scriptTime = (await readScriptTime()) - scriptTimeBefore
  await context.close()
  rmSync(browserProfileFolder, { recursive: true })
  return { start: startDuration, hour: scriptTime }
}

/** Returns the medians of several rounds, in milliseconds. Both variants take turns. */
export async function measureGuardCosts(): Promise<Record<'with' | 'without', VariantTimes>> {
  const timesByVariant: Record<'with' | 'without', VariantTimes[]> = { with: [], without: [] }
  for (let round = 0; round < MEASUREMENT_ROUNDS; round++) {
    timesByVariant.without.push(await measureVariant('unguarded'))
    timesByVariant.with.push(await measureVariant('application'))
  }
  const getMedians = (times: VariantTimes[]) => ({
    start: median(times.map(({ start }) => start)),
    hour: median(times.map(({ hour }) => hour)),
  })
  return { with: getMedians(timesByVariant.with), without: getMedians(timesByVariant.without) }
}
