import type { Page } from '@playwright/test'
import { expect, test } from './support/app'
import { openList } from './support/lists'
import { expectToast, field, topPage } from './support/page'
import { fetchServerRecords } from './support/sample'

const button = (page: Page, name: string) => topPage(page).getByRole('button', { name, exact: true })
const selectOption = (page: Page, name: string, text: string) =>
  field(page, name).getByText(text, { exact: true }).tap()

/** Opens a general-population visit from a resident's hypertension visit. Returns the ID number. */
async function openGeneralVisit(page: Page): Promise<string> {
  await openList(page, '高血压随访')
  await topPage(page).getByRole('button', { name: '编辑' }).first().tap()
  const idNumberInput = field(page, '身份证号').getByRole('combobox')
  await expect(idNumberInput).not.toHaveValue('')
  const certNumId = await idNumberInput.inputValue()
  await button(page, '一般人群随访').tap()
  await expect(field(page, '腰围(CM)')).toBeVisible()
  return certNumId
}

async function fillInVisit(page: Page): Promise<void> {
  const [systolicInput, diastolicInput] = await field(page, '血压(mmHg)').getByRole('textbox').all()
  await systolicInput!.fill('126')
  await diastolicInput!.fill('78')
  await field(page, '心率(次/分钟)').getByRole('textbox').fill('72')
  await field(page, '身高(CM)').getByRole('textbox').fill('175')
  await field(page, '体重(KG)').getByRole('textbox').fill('70')
  await expect(field(page, '体质指数(BMI)')).toContainText('22.86')
  await selectOption(page, '吸烟情况', '从不吸烟')
  await selectOption(page, '饮酒情况', '偶尔')
  for (const name of ['运动频率', '饮食情况', '睡眠情况']) {
    await field(page, name).getByRole('radio').first().tap()
  }
  await selectOption(page, '近期不适症状', '头晕')
  await selectOption(page, '近期不适症状', '无症状')
  await expect(field(page, '近期不适症状').getByRole('checkbox', { checked: true })).toHaveText(['无症状'])
}

test('records and uploads a general-population visit, and creates a hypertension visit from it', async ({
  page,
  sample,
}) => {
  const certNumId = await openGeneralVisit(page)
  await button(page, '保存').tap()
  const missingValuesDialog = page.getByRole('dialog').filter({ hasText: '以下必填项不能为空' })
  await expect(missingValuesDialog).toContainText('收缩压')
  await missingValuesDialog.getByRole('button', { name: '知道了' }).tap()
  await fillInVisit(page)
  await button(page, '上传').tap()
  await page.getByRole('dialog').getByRole('button', { name: '是', exact: true }).tap()
  await expectToast(page, '上传成功')
  const visits = await fetchServerRecords(sample, 'general', certNumId)
  expect(visits.at(-1)).toMatchObject({ systolicPressure: '126', smoke: '1' })

  const visitRow = topPage(page).getByRole('row').filter({ hasText: certNumId })
  await expect(visitRow).toContainText('已上传')
  await visitRow.getByRole('button', { name: '编辑' }).tap()
  await expect(field(page, '心率(次/分钟)').getByRole('textbox')).toHaveValue('72')
  await button(page, '转换随访').tap()
  await page.getByRole('dialog').getByRole('button', { name: '高血压随访' }).tap()
  await expect(field(page, '摄盐情况(咸淡)')).toBeVisible()
  await expect(field(page, '身份证号').getByRole('combobox')).toHaveValue(certNumId)
})
