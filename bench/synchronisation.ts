/**
 * A new device's first synchronisation, with 5,000 residents and 50,000 visits, and one that changes nothing: from the
 * tap to its end. Playwright hears every request of a page that it drives, which takes a third of the time. So it steps
 * aside while the clock runs.
 */
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, expect, type Page, type Request } from '@playwright/test'
import { findOrInstallChromium } from '../scripts/chromium'
import { startHost } from '../server/host'
import { startServer } from './server'

const TIMEOUT_MS = 600_000
/** As many as the application sends: two for each kind of records. */
const REQUESTS_AT_ONCE = 10

interface Measured {
  took: number
  /** While the page is busy, a timer waits as long as a tap. */
  longestWait: number
}

async function untilThere<T>(look: () => Promise<T | undefined> | T | undefined): Promise<T> {
  const deadline = Date.now() + TIMEOUT_MS
  while (Date.now() < deadline) {
    const found = await look()
    if (found !== undefined) return found
    await pause(200)
  }
  throw new Error('the browser has not answered')
}

/** A browser that works on while nobody is connected to it. */
async function openBrowser(url: string) {
  const profile = mkdtempSync(join(tmpdir(), 'bench-'))
  const isRoot = process.getuid?.() === 0
  const browser = spawn(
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
      `--user-data-dir=${profile}`,
      url,
    ],
    { stdio: 'ignore' },
  )
  const port = await untilThere(() => {
    try {
      return readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')[0]
    } catch {
      return undefined
    }
  })
  const address = `http://127.0.0.1:${port}`
  return {
    async use<T>(work: (page: Page) => Promise<T>): Promise<T> {
      const connection = await chromium.connectOverCDP(address)
      const [page] = connection.contexts()[0]!.pages()
      const result = await work(page!)
      await connection.close()
      return result
    },
    /** Asked without connecting to the page. */
    async title(): Promise<string | undefined> {
      const pages: { type: string; title: string }[] = await (await fetch(`${address}/json/list`)).json()
      return pages.find(({ type }) => type === 'page')?.title
    },
    async close() {
      const gone = new Promise((resolve) => browser.once('exit', resolve))
      const connection = await chromium.connectOverCDP(address)
      // Killed, it would leave processes behind that go on writing into the profile.
      await (await connection.newBrowserCDPSession()).send('Browser.close')
      await gone
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

const startButton = (page: Page) => page.locator('button', { hasText: /^\s*同步\s*$/ })

/** The page taps by itself, and says in its title when it is done. */
const synchroniseAlone = (page: Page) =>
  startButton(page).evaluate((button: HTMLButtonElement) => {
    const beginsIn = 1_500
    setTimeout(() => {
      const started = performance.now()
      let last = started
      let longestWait = 0
      button.click()
      const timer = setInterval(() => {
        const now = performance.now()
        longestWait = Math.max(longestWait, now - last)
        last = now
        if (button.disabled || now - started < 500) return
        clearInterval(timer)
        document.title = `done ${now - started} ${longestWait}`
      }, 5)
    }, beginsIn)
  })

/** The same requests without the application: no synchronisation can be quicker than the server's answers. */
async function measureAnswers(requests: readonly Request[]): Promise<number> {
  const started = performance.now()
  const left = requests.map((request) => ({
    url: request.headers()['x-relay-to']!,
    body: request.postData(),
  }))
  const ask = async () => {
    for (let next = left.shift(); next; next = left.shift())
      await (await fetch(next.url, { method: 'POST', body: next.body })).arrayBuffer()
  }
  await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, ask))
  return performance.now() - started
}

export async function measureSynchronisation(folder: string) {
  const sample = await startServer()
  const addresses = { platform: sample.url }
  const host = await startHost({ folder, port: 0, allowedOrigins: [sample.url], addresses })
  const browser = await openBrowser(host.url)
  await browser.use(async (page) => {
    await page.getByRole('button', { name: '数据同步' }).click()
    const form = page.getByRole('dialog', { name: '从后台同步数据' })
    await form.getByRole('combobox').first().fill(sample.account)
    await form.locator('input[type="password"]').fill(sample.password)
    for (const kind of await form.getByRole('checkbox').all()) await kind.click()
  })
  const synchronise = async (): Promise<Measured> => {
    await browser.use(synchroniseAlone)
    return untilThere(async () => {
      const [state, took, longestWait] = (await browser.title())?.split(' ') ?? []
      return state === 'done' ? { took: Number(took), longestWait: Number(longestWait) } : undefined
    })
  }

  const first = await synchronise()
  const saved = await browser.use(async (page) => {
    await page.evaluate(() => {
      document.title = ''
    })
    return page.locator('dt:text-is("保存成功:") + dd').allTextContents()
  })
  const again = await synchronise()
  const answers = await browser.use(async (page) => {
    const requests: Request[] = []
    page.on('request', (request) => {
      if (request.url().endsWith('/relay')) requests.push(request)
    })
    await startButton(page).click()
    await expect(startButton(page)).toBeEnabled({ timeout: TIMEOUT_MS })
    return measureAnswers(requests)
  })

  await browser.close()
  await host.close()
  sample.close()
  return {
    first: first.took,
    longestWait: first.longestWait,
    again: again.took,
    answers,
    rows: saved.reduce((sum, rows) => sum + Number(rows), 0),
  }
}
