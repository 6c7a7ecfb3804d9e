import dayjs from 'dayjs'
import { expect, newDevice, openApp, test } from './support/app'
import { readDatabase } from './support/database'
import { logIn, synchronise } from './support/login'
import { expectToast } from './support/page'
import { fetchServerRecords } from './support/sample'

// The visits that are fetched here must not be there already.
test.use(newDevice)

test("takes over one resident's records and a day's check-ups from the list of archives", async ({
  page,
  host,
  sample,
}) => {
  test.slow()
  await openApp(page)
  await synchronise(page, sample, ['系统数据', '个人档案'])
  await logIn(page, sample)
  await page.getByRole('button', { name: '随访', exact: true }).tap()
  const list = page.locator('main:visible')

  await list.getByRole('button', { name: '拉取数据' }).tap()
  await expectToast(page, '请输入正确的身份证')
  const visits = await fetchServerRecords<{ certNumId: string }>(sample, 'hypertension')
  const { certNumId } = visits.find((visit) => visit.certNumId.endsWith('X'))!
  await list.getByRole('searchbox').fill(certNumId.toLowerCase())
  await list.getByRole('button', { name: '拉取数据' }).tap()
  const resident = page.getByRole('dialog', { name: '拉取数据' })
  await resident.getByRole('region', { name: '高血压' }).getByRole('button', { name: '保存到本地' }).tap()
  await expectToast(page, '高血压插入成功')
  await resident.getByRole('button', { name: '关闭' }).tap()

  await list.getByRole('button', { name: '体检数据' }).tap()
  const checkups = page.getByRole('dialog', { name: '拉取体检数据' })
  const day = (daysAgo: number) => dayjs().subtract(daysAgo, 'day').format('YYYY-MM-DD')
  await checkups.getByLabel('开始日期').fill(day(20))
  await checkups.getByLabel('结束日期').fill(day(15))
  await checkups.getByRole('button', { name: '拉取', exact: true }).tap()
  await checkups.getByRole('checkbox', { name: '全选' }).tap()
  await checkups.getByRole('button', { name: '一键生成' }).tap()
  await expect(checkups.getByText('已更新个档').first()).toBeVisible()
  await checkups.getByRole('button', { name: '关闭' }).tap()
  await expect(list.getByText('未上传').first()).toBeVisible()

  expect(
    await readDatabase(
      page,
      host,
      `SELECT uploadStatus FROM followUp WHERE certNumId = '${certNumId}' AND type = 1`,
    ),
  ).toContainEqual({ uploadStatus: '已上传' })
})
