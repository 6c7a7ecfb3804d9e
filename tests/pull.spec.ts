import dayjs from 'dayjs'
import { expect, newDeviceOptions, openApp, test } from './support/app'
import { closeAppAndReadDatabase } from './support/database'
import { logIn, synchronise } from './support/login'
import { expectToast } from './support/page'
import { fetchServerRecords } from './support/sample'

// Uses a new device, because a prepared one already has the visits that this test pulls.
test.use(newDeviceOptions)

test('pulls a resident’s records, and the check-ups of several days, from the server', async ({
  page,
  host,
  sample,
}) => {
  test.slow()
  await openApp(page)
  await synchronise(page, sample, ['系统数据', '个人档案'])
  await logIn(page, sample)
  await page.getByRole('button', { name: '随访', exact: true }).tap()
  const archiveList = page.locator('main:visible')

  await archiveList.getByRole('button', { name: '拉取数据' }).tap()
  await expectToast(page, '请输入正确的身份证')
  const serverVisits = await fetchServerRecords<{ certNumId: string }>(sample, 'hypertension')
  const { certNumId } = serverVisits.find((visit) => visit.certNumId.endsWith('X'))!
  await archiveList.getByRole('searchbox').fill(certNumId.toLowerCase())
  await archiveList.getByRole('button', { name: '拉取数据' }).tap()
  const pulledRecordsPopup = page.getByRole('dialog', { name: '拉取数据' })
  await pulledRecordsPopup
    .getByRole('region', { name: '高血压' })
    .getByRole('button', { name: '保存到本地' })
    .tap()
  await expectToast(page, '高血压插入成功')
  await pulledRecordsPopup.getByRole('button', { name: '关闭' }).tap()

  await archiveList.getByRole('button', { name: '体检数据' }).tap()
  const checkupPopup = page.getByRole('dialog', { name: '拉取体检数据' })
  const formatDay = (daysAgo: number) => dayjs().subtract(daysAgo, 'day').format('YYYY-MM-DD')
  await checkupPopup.getByLabel('开始日期').fill(formatDay(20))
  await checkupPopup.getByLabel('结束日期').fill(formatDay(15))
  await checkupPopup.getByRole('button', { name: '拉取', exact: true }).tap()
  await checkupPopup.getByRole('checkbox', { name: '全选' }).tap()
  await checkupPopup.getByRole('button', { name: '一键生成' }).tap()
  await expect(checkupPopup.getByText('已更新个档').first()).toBeVisible()
  await checkupPopup.getByRole('button', { name: '关闭' }).tap()
  await expect(archiveList.getByText('未上传').first()).toBeVisible()

  expect(
    await closeAppAndReadDatabase(
      page,
      host,
      `SELECT uploadStatus FROM followUp WHERE certNumId = '${certNumId}' AND type = 1`,
    ),
  ).toContainEqual({ uploadStatus: '已上传' })
})
