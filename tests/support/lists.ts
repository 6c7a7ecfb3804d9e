import type { Locator, Page } from '@playwright/test'
import { expect, openApp } from './app'
import { top } from './page'

export const rows = (page: Page): Locator => top(page).locator('tbody tr')

/** Leaves one row in a list of residents. */
export async function search(page: Page, text: string): Promise<void> {
  await top(page).getByPlaceholder('姓名或身份证').fill(text)
  await page.keyboard.press('Enter')
  await expect(rows(page)).toHaveCount(1)
}

/** From the home page to one of the lists of residents, by its name in the menu. */
export async function goToList(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: '随访', exact: true }).tap()
  await page.getByRole('button', { name, exact: true }).tap()
  await expect(page).toHaveTitle(new RegExp(`^${name}列表`))
}

/** From one list to another by the header. Until the new one stands, what is typed still goes to the old one. */
export async function changeList(page: Page, name: string): Promise<void> {
  await page.locator('header').getByRole('button', { name }).tap()
  await expect(page).toHaveTitle(new RegExp(`^${name}列表`))
}

/** From a start of the application to one of the lists. */
export async function openList(page: Page, name: string): Promise<void> {
  await openApp(page)
  await goToList(page, name)
}
