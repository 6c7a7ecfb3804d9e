import type { Page } from '@playwright/test'
import { expect, test } from './support/app'
import { openList } from './support/lists'
import { rowWith, topPage } from './support/page'
import { fetchServerRecords } from './support/sample'

const field = (page: Page, name: string | RegExp) => topPage(page).getByRole('group', { name })
const input = (page: Page, name: string) => field(page, name).getByRole('textbox')
const button = (page: Page, name: string) => topPage(page).getByRole('button', { name })
const answerOption = (page: Page, question: number, text: string) =>
  topPage(page)
    .getByRole('radiogroup', { name: `${question}. ` })
    .getByRole('radio', { name: text })

/** Selects the first elderly resident who matches the text, and returns the name. */
async function selectResident(page: Page, searchText: string): Promise<string> {
  const nameInput = field(page, '姓名').getByRole('combobox')
  await nameInput.fill(searchText)
  await topPage(page)
    .getByRole('option')
    .filter({ hasText: searchText })
    .filter({ hasText: /\d{6}19[3-5]/ })
    .first()
    .tap()
  await expect(input(page, '出生日期')).toHaveValue(/^19/)
  return nameInput.inputValue()
}

test('screens two residents for COPD, and uploads the questionnaires', async ({ page, sample }) => {
  await openList(page, '慢阻肺随访')
  await topPage(page).getByRole('radio', { name: '筛查问卷' }).tap()

  await button(page, '新建筛查问卷').tap()
  await button(page, '保存').tap()
  await expect(page.getByRole('status').filter({ hasText: '请完善基本信息' })).toBeVisible()
  const firstResidentName = await selectResident(page, '李')
  await expect(answerOption(page, 1, '70岁以上')).toBeChecked()
  await input(page, '身高').fill('170')
  await input(page, '体重').fill('6')
  await expect(answerOption(page, 3, '<18.5')).toBeChecked()
  await input(page, '体重').fill('')
  await expect(answerOption(page, 3, '<18.5')).not.toBeChecked()
  await expect(input(page, 'BMI')).toHaveValue('')
  await input(page, '体重').fill('50')
  await expect(input(page, 'BMI')).toHaveValue('17.3')
  await expect(answerOption(page, 3, '<18.5')).toBeChecked()
  await expect(topPage(page)).toContainText('建议进一步检查')
  await button(page, '保存').tap()
  await expect(rowWith(page, firstResidentName)).toContainText('18分')

  await button(page, '新建筛查问卷').tap()
  const secondResidentName = await selectResident(page, '王')
  await answerOption(page, 4, '是').tap()
  await button(page, '保存').tap()
  await expect(rowWith(page, secondResidentName)).toContainText('未上传')

  await rowWith(page, firstResidentName).getByRole('button', { name: '编辑' }).tap()
  await expect(input(page, 'BMI')).toHaveValue('17.3')
  await answerOption(page, 4, '否').tap()
  await answerOption(page, 7, '是').tap()
  await button(page, '保存').tap()
  await expect(rowWith(page, firstResidentName)).toContainText('21分')

  for (const name of [firstResidentName, secondResidentName])
    await rowWith(page, name).getByRole('checkbox').tap()
  await button(page, '批量上传').tap()
  for (const name of [firstResidentName, secondResidentName])
    await expect(rowWith(page, name)).toContainText('已上传')
  expect(await fetchServerRecords(sample, 'copdScreening')).toMatchObject([
    { question1: '11', question2: '', question3: '7', question4: '0', question7: '3', bmi: '17.3' },
    { question4: '5' },
  ])
})
