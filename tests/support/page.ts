/** Locators and actions for the page that the doctor sees. */
import { expect, type Locator, type Page } from '@playwright/test'

/** The page that the doctor sees. The pages that it covers stay in the document. */
export const topPage = (page: Page): Locator => page.locator('main').last()

export const field = (page: Page, name: string): Locator =>
  topPage(page).getByRole('group', { name, exact: true })

/** Taps the save button, and doesn't wait for the result. */
export const tapSave = (page: Page): Promise<void> =>
  topPage(page).getByRole('button', { name: '保存', exact: true }).tap()

/** Simulates another application with a second tab that takes the focus. */
export async function switchAppAndReturn(page: Page): Promise<void> {
  const session = await page.context().newCDPSession(page)
  // Stops Playwright's emulation of the focus, with which each page believes that it has the focus.
  await session.send('Emulation.setFocusEmulationEnabled', { enabled: false })
  const otherPage = await page.context().newPage()
  await page.waitForFunction(() => !document.hasFocus())
  await otherPage.close()
  await page.bringToFront()
  await page.waitForFunction(() => document.hasFocus())
}

/** Delays all messages to workers from now on, so that the database is as slow as on an old and busy tablet. */
export async function slowDownDatabase(page: Page, delayMs = 500): Promise<void> {
  const delayMessages = (ms: number) => {
    const { postMessage } = Worker.prototype
    Worker.prototype.postMessage = function (message: unknown) {
      setTimeout(() => postMessage.call(this, message), ms)
    }
  }
  await page.addInitScript(delayMessages, delayMs)
  await page.evaluate(delayMessages, delayMs)
}

/** Matches all rows with this text, usually only one. */
export const rowWith = (page: Page, text: string): Locator =>
  topPage(page).getByRole('row').filter({ hasText: text })

/** Returns the first ID number in a row or popup. */
export async function readIdNumber(container: Locator): Promise<string> {
  const [idNumber] = /\d{17}[\dX]/.exec(await container.innerText())!
  return idNumber
}

export const expectToast = (page: Page, text: string): Promise<void> =>
  expect(page.getByRole('status').filter({ hasText: text })).toBeVisible()
