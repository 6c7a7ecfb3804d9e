/** Where a test looks on the page that is open. */
import { expect, type Locator, type Page } from '@playwright/test'

/** The page itself; those that it covers stay alive below it. */
export const topPage = (page: Page): Locator => page.locator('main').last()

export const field = (page: Page, name: string): Locator =>
  topPage(page).getByRole('group', { name, exact: true })

/** Taps the button for it, and doesn't wait for what comes of that. */
export const tapSave = (page: Page): Promise<void> =>
  topPage(page).getByRole('button', { name: '保存', exact: true }).tap()

/** The doctor looks at another application, and comes back. */
export async function switchAppAndReturn(page: Page): Promise<void> {
  const window = await page.context().newCDPSession(page)
  // Tests run side by side, so each page takes itself for the one in front.
  await window.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  const other = await page.context().newPage()
  await page.waitForFunction(() => !document.hasFocus())
  await other.close()
  await page.bringToFront()
  await page.waitForFunction(() => document.hasFocus())
}

/** From then on the database answers as late as on an old tablet that has much to do. */
export async function slowDownDatabase(page: Page, delay = 500): Promise<void> {
  const slow = (ms: number) => {
    const { postMessage } = Worker.prototype
    Worker.prototype.postMessage = function (message: unknown) {
      setTimeout(() => postMessage.call(this, message), ms)
    }
  }
  await page.addInitScript(slow, delay)
  await page.evaluate(slow, delay)
}

/** The row of a list with this text, or several. */
export const findRow = (page: Page, text: string): Locator =>
  topPage(page).getByRole('row').filter({ hasText: text })

/** Of the resident whom the row is about. */
export async function idNumberIn(row: Locator): Promise<string> {
  const [idNumber] = /\d{17}[\dX]/.exec(await row.innerText())!
  return idNumber
}

/** Waits until the application says this. */
export const expectToast = (page: Page, text: string): Promise<void> =>
  expect(page.getByRole('status').filter({ hasText: text })).toBeVisible()
