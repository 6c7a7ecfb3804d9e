import { expect, openApp, test, waitUntilStoredForOffline } from './support/app'

test('opens without its host, and breaks no rule of its own', async ({ page, host }) => {
  const complaints: string[] = []
  page.on('console', (message) => {
    if (message.type() === 'error') complaints.push(message.text())
  })
  await openApp(page)
  await waitUntilStoredForOffline(page)
  expect(complaints).toEqual([])

  await host.stop()
  await page.reload()
  await expect(page.locator('main')).toBeVisible()
})

test('a second tab says that the application is open, and takes over when the first is closed', async ({
  page,
  context,
}) => {
  await openApp(page)
  const second = await context.newPage()
  await second.goto('/')
  await expect(second.getByRole('alert')).toContainText('已在另一个窗口打开')
  await expect(second.locator('main')).toHaveCount(0)

  await page.reload()
  await page.close()
  await expect(second.locator('main')).toBeVisible()
  await expect(second.getByRole('alert')).toHaveCount(0)
})
