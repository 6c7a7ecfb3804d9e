/** Measures the offline start, from opening the address until the first page is drawn. */
import { type BrowserContext, expect } from '@playwright/test'
import type { Host } from '../server/host'
import { median } from './median'

export async function measureOfflineStart(context: BrowserContext, host: Host): Promise<number> {
  // Installs the service worker, with which the application opens offline.
  const firstPage = await context.newPage()
  await firstPage.goto(host.url)
  await firstPage.evaluate(() => navigator.serviceWorker.ready)
  await firstPage.close()
  // Each round below therefore loads from the service worker. Callers get the host back closed.
  await host.close()

  const startTimes: number[] = []
  for (let round = 0; round < 5; round++) {
    const page = await context.newPage()
    // Runs before the page's own scripts, so the observer can't miss the first drawing.
    await page.addInitScript(() => {
      const observer = new MutationObserver(() => {
        // An empty `main` doesn't count as drawn.
        if (!document.querySelector('main')?.textContent) return
        observer.disconnect()
        requestAnimationFrame(() => performance.mark('usable'))
      })
      // Observes the whole document, because `main` doesn't exist yet.
      observer.observe(document, { childList: true, subtree: true })
    })
    await page.goto(host.url)
    await expect(page.locator('main')).toBeVisible()
    await page.waitForFunction(() => performance.getEntriesByName('usable').length)
    // `startTime` counts from the start of the navigation, so it already is the duration.
    startTimes.push(await page.evaluate(() => performance.getEntriesByName('usable')[0]!.startTime))
    await page.close()
  }
  return median(startTimes)
}
