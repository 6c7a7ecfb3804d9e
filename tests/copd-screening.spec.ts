import type { Page } from '@playwright/test'
import { expect, test } from './support/app'
import { openList } from './support/lists'
import { findRow, topPage } from './support/page'
import { fetchServerRecords } from './support/sample'

const field = (page: Page, name: string | RegExp) => topPage(page).getByRole('group', { name })
const textIn = (page: Page, name: string) => field(page, name).getByRole('textbox')
const button = (page: Page, name: string) => topPage(page).getByRole('button', { name })
const answer = (page: Page, question: number, text: string) =>
  topPage(page)
    .getByRole('radiogroup', { name: `${question}. ` })
    .getByRole('radio', { name: text })

/** Names the first old resident whom the text finds, and answers the name. */
async function chooseResident(page: Page, text: string): Promise<string> {
  const name = field(page, '姓名').getByRole('combobox')
  await name.fill(text)
  await topPage(page)
    .getByRole('option')
    .filter({ hasText: text })
    .filter({ hasText: /\d{6}19[3-5]/ })
    .first()
    .tap()
  await expect(textIn(page, '出生日期')).toHaveValue(/^19/)
  return name.inputValue()
}

test('two residents are screened for COPD, and the questionnaires reach the server', async ({
  page,
  sample,
}) => {
  await openList(page, '慢阻肺随访')
  await topPage(page).getByRole('radio', { name: '筛查问卷' }).tap()

  await button(page, '新建筛查问卷').tap()
  await button(page, '保存').tap()
  await expect(page.getByRole('status').filter({ hasText: '请完善基本信息' })).toBeVisible()
  const first = await chooseResident(page, '李')
  await expect(answer(page, 1, '70岁以上')).toBeChecked()
  await textIn(page, '身高').fill('170')
  await textIn(page, '体重').fill('6')
  await expect(answer(page, 3, '<18.5')).toBeChecked()
  await textIn(page, '体重').fill('')
  await expect(answer(page, 3, '<18.5')).not.toBeChecked()
  await expect(textIn(page, 'BMI')).toHaveValue('')
  await textIn(page, '体重').fill('50')
  await expect(textIn(page, 'BMI')).toHaveValue('17.3')
  await expect(answer(page, 3, '<18.5')).toBeChecked()
  await expect(topPage(page)).toContainText('建议进一步检查')
  await button(page, '保存').tap()
  await expect(findRow(page, first)).toContainText('18分')

  await button(page, '新建筛查问卷').tap()
  const second = await chooseResident(page, '王')
  await answer(page, 4, '是').tap()
  await button(page, '保存').tap()
  await expect(findRow(page, second)).toContainText('未上传')

  await findRow(page, first).getByRole('button', { name: '编辑' }).tap()
  await expect(textIn(page, 'BMI')).toHaveValue('17.3')
  await answer(page, 4, '否').tap()
  await answer(page, 7, '是').tap()
  await button(page, '保存').tap()
  await expect(findRow(page, first)).toContainText('21分')

  for (const name of [first, second]) await findRow(page, name).getByRole('checkbox').tap()
  await button(page, '批量上传').tap()
  for (const name of [first, second]) await expect(findRow(page, name)).toContainText('已上传')
  expect(await fetchServerRecords(sample, 'copdScreening')).toMatchObject([
    { question1: '11', question2: '', question3: '7', question4: '0', question7: '3', bmi: '17.3' },
    { question4: '5' },
  ])
})
