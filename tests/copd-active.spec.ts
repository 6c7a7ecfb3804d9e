import type { Page } from '@playwright/test'
import { expect, test } from './support/app'
import { bluetooth, emulateDevice, openListForMeasuring } from './support/bluetooth'
import { field, findRow, topPage } from './support/page'
import { fetchServerRecords } from './support/sample'

test.use(bluetooth)

const OXIMETER = '00001822-0000-1000-8000-00805f9b34fb'
const VALUES = '00002a5f-0000-1000-8000-00805f9b34fb'

const button = (page: Page, name: string) => topPage(page).getByRole('button', { name })
const choose = (page: Page, name: string, option: string) =>
  field(page, name).getByRole('radio', { name: option, exact: true }).tap()

/** Begins a visit of the first resident whom the text finds, and answers the name. */
async function begin(page: Page, text: string): Promise<string> {
  await button(page, '新建主动随访').tap()
  const name = field(page, '姓名').getByRole('combobox')
  await name.fill(text)
  await topPage(page).getByRole('option').filter({ hasText: text }).first().tap()
  await expect(field(page, '身份证号').getByRole('combobox')).toHaveValue(/^\d{17}/)
  return name.inputValue()
}

async function finish(page: Page) {
  await choose(page, '此次随访分类', '控制满意')
  await field(page, '下次随访日期').getByRole('textbox').fill('2030-01-15')
  await button(page, '保存').tap()
  await expect(page).toHaveTitle(/^慢阻肺主动随访列表/)
}

test('patients are asked between their regular visits, several times a day if need be', async ({
  page,
  sample,
}) => {
  test.slow()
  await openListForMeasuring(page, '慢阻肺随访')
  await topPage(page).getByRole('radio', { name: '主动随访' }).tap()
  await expect(page).toHaveTitle(/^慢阻肺主动随访列表/)

  const first = await begin(page, '王')
  await choose(page, '是否失访', '是')
  await expect(field(page, '此次随访分类')).toBeHidden()
  await choose(page, '住院情况(含急诊留观)', '是')
  await field(page, '住院天数').getByRole('textbox').fill('7')
  await choose(page, '是否失访', '否')
  await field(page, '心率(次/分钟)').getByRole('checkbox', { name: '不适用' }).tap()
  const oxygen = field(page, '血氧饱和度SpO₂(%)')
  await oxygen.getByRole('checkbox', { name: '不适用' }).tap()
  await expect(oxygen.getByRole('textbox')).toHaveValue('不适用')

  const oximeter = await emulateDevice(page, 'PC-60F', { [OXIMETER]: { [VALUES]: [0, 93, 0, 72, 0] } })
  await field(page, '血氧仪').getByRole('button', { name: '查找设备' }).tap()
  const devices = page.getByRole('dialog', { name: '蓝牙设备' })
  await devices.getByRole('region', { name: '脉搏血氧仪' }).getByRole('button', { name: '查找设备' }).tap()
  await expect(field(page, '血氧仪').getByText('已连接', { exact: true })).toBeVisible()
  await oximeter.report(OXIMETER, VALUES)
  await expect(oxygen.getByRole('textbox')).toHaveValue('93')
  await expect(oxygen.getByRole('checkbox', { name: '不适用' })).not.toBeChecked()
  await oxygen.getByRole('textbox').fill('')
  await button(page, '录入').tap()
  await expect(oxygen.getByRole('textbox')).toHaveValue('93')

  await field(page, '药品').getByRole('button', { name: '添加' }).tap()
  const drug = topPage(page).getByRole('region', { name: '药品 1' })
  await drug.getByPlaceholder('请输入或选择药物').fill('茶碱')
  await drug.getByRole('option', { name: '氨茶碱片' }).tap()
  await expect(drug.getByLabel('每日')).toHaveValue('3')

  // What is begun waits while the doctor looks at the regular visit, and isn't left behind unnoticed.
  await topPage(page).getByRole('radio', { name: '常规随访' }).tap()
  await expect(page).toHaveTitle(/^新建慢阻肺随访/)
  await page.getByRole('button', { name: '返回列表' }).tap()
  const question = page.getByRole('dialog', { name: '有未保存的修改' })
  await expect(question).toContainText(`${first}的主动随访还没有保存`)
  await question.getByRole('button', { name: '去保存' }).tap()
  await expect(field(page, '住院天数').getByRole('textbox')).toHaveValue('7')

  await button(page, '保存').tap()
  await expect(field(page, '此次随访分类')).toContainText('请选择随访分类')
  // With the finger still in the oximeter, the visit is saved all the same.
  let isIn = true
  const finger = (async () => {
    for (let oxygen = 90; isIn; oxygen = 184 - oxygen) {
      await oximeter.report(OXIMETER, VALUES, [0, oxygen, 0, 72, 0]).catch(() => {})
    }
  })()
  await finish(page)
  isIn = false
  await finger

  const second = await begin(page, '李')
  await finish(page)

  await findRow(page, first).getByRole('button', { name: '新建' }).tap()
  await expect(topPage(page).getByRole('region', { name: '药品 1' })).toBeVisible()
  await expect(oxygen.getByRole('textbox')).toHaveValue('')
  // One stay in a hospital is told once.
  await expect(field(page, '住院情况(含急诊留观)').getByRole('radio', { name: '否' })).toBeChecked()
  await finish(page)
  await button(page, '查看历史').tap()
  await expect(findRow(page, first)).toHaveCount(2)

  for (const row of await topPage(page).getByRole('row').getByRole('checkbox').all())
    await row.setChecked(true)
  await button(page, '批量上传').tap()
  await expect(topPage(page).getByText('已上传', { exact: true })).toHaveCount(3)
  await expect(findRow(page, second)).toContainText('已上传')
  const visits = await fetchServerRecords<{ hospDay: string }>(sample, 'copdActive')
  expect(visits.toSorted((a, b) => Number(b.hospDay) - Number(a.hospDay))).toMatchObject([
    {
      residentName: first,
      hospDay: '7',
      sp: expect.stringMatching(/^9[04]$/),
      heartRate: '',
      heartRateText: '不适用',
      nextDate: '2030-01-15',
      copdDrugList: [{ medicationType: '2', drugNames: '氨茶碱片' }],
    },
    { hospDay: '' },
    { hospDay: '' },
  ])
})
