/** What the guards cost a doctor's tablet: the application with and without them, on a processor six times slower. */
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

interface Measured {
  start: number
  /** For how long the processor works while the application is open for an hour. */
  hour: number
}

async function measure(build: 'application' | 'unguarded'): Promise<Measured> {
  const profile = mkdtempSync(join(tmpdir(), 'bench-'))
  const context = await chromium.launchPersistentContext(profile, { executablePath: findOrInstallChromium() })
  const host = await startHost({ folder: await buildIfNeeded(build), port: 0, allowedOrigins: [] })
  const start = await measureStart(context, host)
  // It opens without its host now.
  const page = await context.newPage()
  const browser = await context.newCDPSession(page)
  await page.clock.install()
  await page.goto(host.url)
  await page.locator('main').waitFor()
  await browser.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN })
  await browser.send('Performance.enable')
  const worked = async () => {
    const { metrics } = await browser.send('Performance.getMetrics')
    return metrics.find(({ name }) => name === 'ScriptDuration')!.value * 1_000
  }
  const before = await worked()
  await page.clock.runFor('01:00:00')
  const hour = (await worked()) - before
  await context.close()
  rmSync(profile, { recursive: true })
  return { start, hour }
}

/** In milliseconds, the middle ones of several rounds in turn. */
export async function measureGuards(): Promise<Record<'with' | 'without', Measured>> {
  const rounds: Record<'with' | 'without', Measured[]> = { with: [], without: [] }
  for (let round = 0; round < ROUNDS; round++) {
    rounds.without.push(await measure('unguarded'))
    rounds.with.push(await measure('application'))
  }
  const middleOf = (measured: Measured[]) => ({
    start: median(measured.map(({ start }) => start)),
    hour: median(measured.map(({ hour }) => hour)),
  })
  return { with: middleOf(rounds.with), without: middleOf(rounds.without) }
}
