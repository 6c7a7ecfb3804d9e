/**
 * A new device's first synchronisation, with 5,000 residents and 50,000 visits, and one that changes nothing: from the
 * tap to its end.
 */
import { type BrowserContext, expect, type Request } from '@playwright/test'
import { startHost } from '../server/host'
import { startServer } from './server'

const TIMEOUT_MS = 600_000
/** As many as the application sends: two for each kind of records. */
const REQUESTS_AT_ONCE = 10

/** The same requests without the application: no synchronisation can be quicker than the server's answers. */
async function measureAnswers(requests: readonly Request[]): Promise<number> {
  const started = performance.now()
  const left = requests.map((request) => ({
    url: new URL(request.url()).searchParams.get('to')!,
    body: request.postData(),
  }))
  const ask = async () => {
    for (let next = left.shift(); next; next = left.shift())
      await (await fetch(next.url, { method: 'POST', body: next.body })).arrayBuffer()
  }
  await Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, ask))
  return performance.now() - started
}

export async function measureSynchronisation(context: BrowserContext, folder: string) {
  const sample = await startServer()
  const addresses = { platform: sample.url }
  const host = await startHost({ folder, port: 0, allowedOrigins: [sample.url], addresses })
  const page = await context.newPage()
  await page.goto(host.url)
  await page.getByRole('button', { name: '数据同步' }).click()
  const form = page.getByRole('dialog', { name: '从后台同步数据' })
  await form.getByRole('combobox', { name: '账号' }).fill(sample.account)
  await form.getByPlaceholder('密码').fill(sample.password)
  for (const kind of await form.getByRole('checkbox').all()) await kind.click()

  // While the page is busy, a timer waits as long as a tap.
  const wait = await page.evaluateHandle(() => {
    const seen = { longest: 0 }
    let last = performance.now()
    setInterval(() => {
      const now = performance.now()
      seen.longest = Math.max(seen.longest, now - last)
      last = now
    }, 5)
    return seen
  })
  const start = form.getByRole('button', { name: '同步', exact: true })
  const synchronise = async () => {
    await expect(page.getByRole('dialog', { name: '同步进度' })).toBeHidden()
    const started = performance.now()
    await start.click()
    await expect(start).toBeEnabled({ timeout: TIMEOUT_MS })
    return performance.now() - started
  }
  const first = await synchronise()
  const { longest } = await wait.jsonValue()
  const saved = await page.locator('dt:text-is("保存成功:") + dd').allTextContents()

  const requests: Request[] = []
  page.on('request', (request) => {
    if (request.url().includes('/relay?')) requests.push(request)
  })
  const again = await synchronise()
  const answers = await measureAnswers(requests)

  await page.close()
  await host.close()
  sample.close()
  return {
    first,
    again,
    answers,
    longestWait: longest,
    rows: saved.reduce((sum, rows) => sum + Number(rows), 0),
  }
}
