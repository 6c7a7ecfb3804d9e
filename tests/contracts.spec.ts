import { expect, openApp, phoneOptions, test } from './support/app'
import { tapSave, topPage } from './support/page'

test.use(phoneOptions)

test('creates a resident’s next contract from the last one, which stays unchanged', async ({ page }) => {
  await openApp(page)
  await page.getByRole('button', { name: '家医签约', exact: true }).tap()
  await page.getByRole('button', { name: '个人签约', exact: true }).tap()

  const contractRows = topPage(page).getByRole('row').filter({ hasText: '签约日期' })
  const residentName = await contractRows.first().locator('strong').first().innerText()
  await contractRows.first().getByRole('button', { name: '新建' }).tap()
  const field = (label: string) => topPage(page).getByRole('group', { name: label, exact: true })
  await expect(field('姓名').getByRole('combobox')).toHaveValue(residentName)
  await field('有效年限').getByRole('radio', { name: '3' }).tap()
  const currentYear = new Date().getFullYear()
  await expect(field('到期日期')).toContainText(String(currentYear + 3))
  // Deselects a service in the popup. The contract no longer includes it.
  await topPage(page).getByRole('button', { name: '重新自选' }).tap()
  const servicesPopup = page.getByRole('dialog', { name: '服务项目明细' })
  await servicesPopup.getByRole('checkbox', { name: '健康咨询' }).tap()
  await servicesPopup.getByRole('button', { name: '确认' }).tap()
  await expect(topPage(page).getByRole('checkbox', { name: '健康咨询' })).not.toBeChecked()
  await field('甲方确认').getByRole('textbox').fill('')
  await tapSave(page)
  await expect(field('甲方确认').getByRole('alert')).toHaveText('甲方确认不能为空')
  await topPage(page).getByRole('button', { name: '选上次' }).tap()
  await expect(page.getByRole('status').filter({ hasText: '暂无上次选择的医生' })).toBeVisible()
  await field('甲方确认').getByRole('textbox').fill('王医生')
  await tapSave(page)

  // The list shows the new contract above the old one.
  await expect(contractRows.first()).toContainText('未上传')
  await expect(contractRows.nth(1)).toContainText('已上传')
  // An uploaded contract has no edit button, because it can only be changed on the server.
  await expect(contractRows.first().getByRole('button', { name: /^编辑/ })).toBeVisible()
  await expect(contractRows.nth(1).getByRole('button', { name: /^编辑/ })).toBeHidden()
  await expect(contractRows.nth(1).locator('strong').first()).toHaveText(residentName)
  await contractRows.first().getByRole('checkbox').tap()
  await topPage(page).getByRole('button', { name: '批量上传' }).tap()
  await expect(contractRows.first()).toContainText('已上传')
})
