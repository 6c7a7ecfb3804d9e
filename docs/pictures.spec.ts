import { expect, phone, test } from '../tests/support/app'
import { openList, search } from '../tests/support/lists'
import { field, topPage } from '../tests/support/page'

test('a list on a tablet', async ({ page }) => {
  await openList(page, '高血压随访')
  await expect(topPage(page).locator('tbody tr')).toHaveCount(20)
  await page.screenshot({ path: 'docs/list-tablet.png' })
})

test.describe(() => {
  test.use(phone)

  test('a visit on a phone', async ({ page }) => {
    await openList(page, '高血压随访')
    await topPage(page).getByRole('button', { name: '新建' }).nth(1).tap()
    const [systolic, diastolic] = await field(page, '血压(mmHg)').getByRole('textbox').all()
    await systolic!.fill('142')
    await diastolic!.fill('88')
    await page.screenshot({ path: 'docs/visit-phone.png' })
  })
})
