/**
 * Measures a device's first synchronisation, with 5,000 residents and 50,000 visits, and a second one without changes.
 * Playwright disconnects while the application synchronises, because a third of the time would go into observing its
 * requests.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, expect, type Page, type Request } from '@playwright/test'
import { findOrInstallChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { startSampleServerProcess } from './separate-server'

const TIMEOUT_MS = 600_000
/** The application sends this many requests at once, two for each kind of record. */
const CONCURRENT_REQUEST_COUNT = 10

interface SynchronisationTimes {
  took: number
  /** The longest delay of a timer. A tap would have waited as long. */
  longestWait: number
}

async function waitForValue<T>(read: () => Promise<T | undefined> | T | undefined): Promise<T> {
  const deadline = Date.now() + TIMEOUT_MS
  while (Date.now() < deadline) {
    const value = await read()
    if (value !== undefined) return value
    await pause(200)
  }
  throw new Error('the browser has not answered')
}

/** Starts a browser that keeps running while Playwright is disconnected. */
async function openBrowser(url: string) {
  const profileFolder = mkdtempSync(join(tmpdir(), 'bench-'))
  const isRoot = process.getuid?.() === 0
  const browserProcess = spawn(
    findOrInstallChromium(),
    [
      '--headless',
      '--disable-gpu',
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      ...(isRoot ? ['--no-sandbox'] : []),
      '--remote-debugging-port=0',
      `--user-data-dir=${profileFolder}`,
      url,
    ],
    { stdio: 'ignore' },
  )
  const port = await waitForValue(() => {
    try {
      return readFileSync(join(profileFolder, 'DevToolsActivePort'), 'utf8').split('\n')[0]
    } catch {
      return undefined
    }
  })
  const debuggingUrl = `http://127.0.0.1:${port}`
  return {
    async use<T>(work: (page: Page) => Promise<T>): Promise<T> {
      const connection = await chromium.connectOverCDP(debuggingUrl)
      const [page] = connection.contexts()[0]!.pages()
      const result = await work(page!)
      await connection.close()
      return result
    },
    /** Reads the page's title without connecting to the page. */
    async title(): Promise<string | undefined> {
      const pages: { type: string; title: string }[] = await (await fetch(`${debuggingUrl}/json/list`)).json()
      return pages.find(({ type }) => type === 'page')?.title
    },
    async close() {
      const browserExit = new Promise((resolve) => browserProcess.once('exit', resolve))
      const connection = await chromium.connectOverCDP(debuggingUrl)
      // Closes the browser properly. If it were killed, its processes would still write into the profile.
      await (await connection.newBrowserCDPSession()).send('Browser.close')
      await browserExit
      rmSync(profileFolder, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

const synchronisationButton = (page: Page) => page.locator('button', { hasText: /^\s*同步\s*$/ })

/** Lets the page click the button itself, and report the times in its title. */
const startSynchronisation = (page: Page) =>
  synchronisationButton(page).evaluate((button: HTMLButtonElement) => {
    // Playwright disconnects meanwhile.
    const startDelay = 1_500
    setTimeout(() => {
      const startTime = performance.now()
      let lastTick = startTime
      let longestWait = 0
      button.click()
      const timer = setInterval(() => {
        const now = performance.now()
        longestWait = Math.max(longestWait, now - lastTick)
        lastTick = now
        if (button.disabled || now - startTime < 500) return
        clearInterval(timer)
        document.title = `done ${now - startTime} ${longestWait}`
      }, 5)
    }, startDelay)
  })

/** Repeats the requests without the application, to measure the server's share of the time. */
async function measureReplies(requests: readonly Request[]): Promise<number> {
  const startTime = performance.now()
  const remainingRequests = requests.map((request) => ({
    url: request.headers()['x-relay-to']!,
    body: request.postData(),
  }))
  const sendRemaining = async () => {
    for (let next = remainingRequests.shift(); next; next = remainingRequests.shift())
      await (await fetch(next.url, { method: 'POST', body: next.body })).arrayBuffer()
  }
  await Promise.all(Array.from({ length: CONCURRENT_REQUEST_COUNT }, sendRemaining))
  return performance.now() - startTime
}

export async function measureSynchronisation(folder: string) {
  const sampleServer = await startSampleServerProcess()
  const addresses = { platform: sampleServer.url }
  const host = await startHost({ folder, port: 0, allowedOrigins: [sampleServer.url], addresses })
  const browser = await openBrowser(host.url)
  await browser.use(async (page) => {
    await page.getByRole('button', { name: '数据同步' }).click()
    const form = page.getByRole('dialog', { name: '从后台同步数据' })
    await form.getByRole('combobox').first().fill(sampleServer.account)
    await form.locator('input[type="password"]').fill(sampleServer.password)
    for (const checkbox of await form.getByRole('checkbox').all()) await checkbox.click()
  })
  const measureOnce = async (): Promise<SynchronisationTimes> => {
    await browser.use(startSynchronisation)
    return waitForValue(async () => {
      const [state, took, longestWait] = (await browser.title())?.split(' ') ?? []
      return state === 'done' ? { took: Number(took), longestWait: Number(longestWait) } : undefined
    })
  }

  const firstTimes = await measureOnce()
  const savedCounts = await browser.use(async (page) => {
    await page.evaluate(() => {
      document.title = ''
    })
    return page.locator('dt:text-is("保存成功:") + dd').allTextContents()
  })
  const repeatedSyncTimes = await measureOnce()
  const replyTime = await browser.use(async (page) => {
    const requests: Request[] = []
    page.on('request', (request) => {
      if (request.url().endsWith('/relay')) requests.push(request)
    })
    await synchronisationButton(page).click()
    await expect(synchronisationButton(page)).toBeEnabled({ timeout: TIMEOUT_MS })
    return measureReplies(requests)
  })

  await browser.close()
  await host.close()
  sampleServer.close()
  return {
    first: firstTimes.took,
    longestWait: firstTimes.longestWait,
    again: repeatedSyncTimes.took,
    answers: replyTime,
    rows: savedCounts.reduce((sum, rows) => sum + Number(rows), 0),
  }
}
