import { expect, newDevice, openApp, phone, test } from './support/app'
import { readDatabase } from './support/database'
import { runSync } from './support/login'
import { fetchServerRecords, injectFaults } from './support/sample'

test.use({ ...phone, ...newDevice })

interface Household {
  headCertNum: string
  familyMemberList: { residentName: string }[]
}

test('asks about households of which the server returns fewer people', async ({ page, host, sample }) => {
  test.slow()
  const kinds = ['家庭档案']
  await openApp(page)
  await runSync(page, sample, kinds)

  const firstPage = (await fetchServerRecords<Household>(sample, 'family')).slice(0, 100)
  const [kept, replaced] = firstPage.filter(({ familyMemberList }) => familyMemberList.length > 1) as [
    Household,
    Household,
  ]
  const names = [kept, replaced].map(({ familyMemberList }) => familyMemberList.pop()?.residentName)
  const body = { code: 200, data: firstPage }
  await injectFaults(sample, { path: 'famContractFormData', page: 1, answer: 'reply', body })
  await runSync(page, sample, kinds)

  const popup = page.getByRole('dialog', { name: '数据差异需要您确认' })
  const question = ({ headCertNum }: Household) => popup.getByRole('region', { name: headCertNum })
  await expect(question(kept)).toContainText(`服务器缺少：${names[0]}。`)
  await page.goBack()
  await expect(popup).toBeVisible()
  await question(replaced)
    .getByRole('radio', { name: `移除：${names[1]}` })
    .tap()
  await popup.getByRole('button', { name: '确认' }).tap()
  await expect(page.getByText('1条采用服务器数据，1条保留本机待重新上传')).toBeVisible()
  await expect(popup).toBeHidden()

  // The second time nobody is asked.
  await runSync(page, sample, kinds)
  await expect(popup).toBeHidden()

  const households = await readDatabase(
    page,
    host,
    `SELECT headCertNum, uploadStatus, json_array_length(data, '$.familyMemberList') AS people FROM familyFile
     WHERE headCertNum IN ('${kept.headCertNum}', '${replaced.headCertNum}') ORDER BY uploadStatus`,
  )
  expect(households).toEqual([
    { headCertNum: replaced.headCertNum, uploadStatus: '已上传', people: replaced.familyMemberList.length },
    { headCertNum: kept.headCertNum, uploadStatus: '未上传', people: kept.familyMemberList.length + 1 },
  ])
})
