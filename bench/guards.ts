/** Measures what the guards cost on a slow tablet, by running the application with and without them. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { buildIfNeeded } from '../scripts/build'
import { findOrInstallChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { median } from './middle'
import { measureStart } from './start'

const ROUNDS = 3
const SLOWDOWN = 6

interface GuardTimes {
  start: number
  /** Script time while the application is open for an hour. */
  hour: number
}

async function measure(build: 'application' | 'unguarded'): Promise<GuardTimes> {
  const profile = mkdtempSync(join(tmpdir(), 'bench-'))
  const context = await chromium.launchPersistentContext(profile, { executablePath: findOrInstallChromium() })
  const host = await startHost({ folder: await buildIfNeeded(build), port: 0, allowedOrigins: [] })
  const start = await measureStart(context, host)
  // The host has been stopped, so the application opens offline.
  const page = await context.newPage()
  const browser = await context.newCDPSession(page)
  await page.clock.install()
  await page.goto(host.url)
  await page.locator('main').waitFor()
  await browser.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
  await browser.send('Performance.enable')
  const readWorkTime = async () => {
    const { metrics } = await browser.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1_000
  }
  const workTimeBefore = await readWorkTime()
  await page.clock.runFor('01:00:00')
  const hour = (await readWorkTime()) - workTimeBefore
  await context.close()
  rmSync(profile, { recursive: true })
  return { start, hour }
}

/** Returns the medians of several rounds, in milliseconds. Both variants take turns. */
export async function measureGuards(): Promise<Record<'with' | 'without', GuardTimes>> {
  const rounds: Record<'with' | 'without', GuardTimes[]> = { with: [], without: [] }
  for (let round = 0; round < ROUNDS; round++) {
    rounds.without.push(await measure('unguarded'))
    rounds.with.push(await measure('application'))
  }
  const getMedians = (measured: GuardTimes[]) => ({
    start: median(measured.map(({ start }) => start)),
    hour: median(measured.map(({ hour }) => hour)),
  })
  return { with: getMedians(rounds.with), without: getMedians(rounds.without) }
}
