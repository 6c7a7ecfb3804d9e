/** Where a test looks on the page that is open. */
import { expect, type Locator, type Page } from '@playwright/test'

/** The page itself; those that it covers stay alive below it. */
export const top = (page: Page): Locator => page.locator('main').last()

export const field = (page: Page, name: string): Locator =>
  top(page).getByRole('group', { name, exact: true })

/** The row of a list with this text, or several. */
export const rowOf = (page: Page, text: string): Locator =>
  top(page).getByRole('row').filter({ hasText: text })

/** Waits until the application says this. */
export const toast = (page: Page, text: string): Promise<void> =>
  expect(page.getByRole('status').filter({ hasText: text })).toBeVisible()
