/**
 * A new device's first synchronisation, with 5,000 residents and 50,000 visits, and one that changes nothing: from the
 * tap to its end.
 */
import { type BrowserContext, expect } from '@playwright/test'
import { startSample } from '../sample/main'
import { startHost } from '../server/host'

const TIMEOUT_MS = 600_000

export async function measureSynchronisation(context: BrowserContext, folder: string) {
  const sample = await startSample({ port: 0, size: 'large' })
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

  const again = await synchronise()

  await page.close()
  await host.close()
  await sample.close()
  return { first, again, longestWait: longest, rows: saved.reduce((sum, rows) => sum + Number(rows), 0) }
}
