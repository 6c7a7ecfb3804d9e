import { expect, phoneOptions, test } from '../tests/support/app'
import { openList, rows } from '../tests/support/lists'
import { field, topPage } from '../tests/support/page'

test('a list on a tablet', async ({ page }) => {
  await openList(page, '高血压随访')
  await expect(rows(page)).toHaveCount(20)
  await page.screenshot({ path: 'docs/list-tablet.png' })
})

test.describe('on a phone', () => {
  test.use(phoneOptions)

  test('a visit', async ({ page }) => {
    await openList(page, '高血压随访')
    await topPage(page).getByRole('button', { name: '新建' }).nth(1).tap()
    const bloodPressure = field(page, '血压(mmHg)')
    await bloodPressure.getByRole('textbox').first().fill('142')
    await bloodPressure.getByRole('textbox').last().fill('88')
    await bloodPressure.evaluate((element) => element.scrollIntoView({ block: 'center' }))
    await page.screenshot({ path: 'docs/visit-phone.png' })
  })
})
