/**
 * Measures the time from a tap on the home page until the list shows its rows. Uses the archives that the workbench has
 * written.
 */
import type { BrowserContext } from '@playwright/test'
import { median } from './median'

const MEASUREMENT_ROUNDS = 5
/** Time for opening the database, which begins after the home page has appeared. */
const DATABASE_OPENING_MS = 3_000

export async function measureTapToRows(context: BrowserContext, url: string): Promise<number> {
  const tapTimes: number[] = []
  for (let round = 0; round < MEASUREMENT_ROUNDS; round++) {
    const page = await context.newPage()
    await page.goto(url)
    const visitsButton = page.getByRole('button', { name: '随访', exact: true })
    await visitsButton.waitFor()
    await page.waitForTimeout(DATABASE_OPENING_MS)
    tapTimes.push(
      await visitsButton.evaluate(
        (element: HTMLElement) =>
          new Promise<number>((resolve) => {
            const start = performance.now()
            const observer = new MutationObserver(() => {
              if (!document.querySelector('tbody tr')) return
              observer.disconnect()
              requestAnimationFrame(() => resolve(performance.now() - start))
            })
            observer.observe(document, { childList: true, subtree: true })
            element.click()
          }),
      ),
    )
    await page.close()
  }
  return median(tapTimes)
}
