import { expect, newDeviceOptions, openApp, phoneOptions, test } from './support/app'
import { closeAppAndReadDatabase } from './support/database'
import { runSync } from './support/login'
import { fetchServerRecords, injectFaults } from './support/sample'

test.use({ ...phoneOptions, ...newDeviceOptions })

interface Household {
  headCertNum: string
  familyMemberList: { residentName: string }[]
}

test('asks about households for which the server returns fewer members', async ({ page, host, sample }) => {
  test.slow()
  const dataKinds = ['家庭档案']
  await openApp(page)
  await runSync(page, sample, dataKinds)

  const returnedHouseholds = (await fetchServerRecords<Household>(sample, 'family')).slice(0, 100)
  const [keptHousehold, replacedHousehold] = returnedHouseholds.filter(
    ({ familyMemberList }) => familyMemberList.length > 1,
  ) as [Household, Household]
  const removedMemberNames = [keptHousehold, replacedHousehold].map(
    ({ familyMemberList }) => familyMemberList.pop()?.residentName,
  )
  const body = { code: 200, data: returnedHouseholds }
  await injectFaults(sample, { path: 'famContractFormData', page: 1, answer: 'reply', body })
  await runSync(page, sample, dataKinds)

  const conflictPopup = page.getByRole('dialog', { name: '数据差异需要您确认' })
  const conflictEntry = ({ headCertNum }: Household) =>
    conflictPopup.getByRole('region', { name: headCertNum })
  await expect(conflictEntry(keptHousehold)).toContainText(`服务器缺少：${removedMemberNames[0]}。`)
  await page.goBack()
  await expect(conflictPopup).toBeVisible()
  await conflictEntry(replacedHousehold)
    .getByRole('radio', { name: `移除：${removedMemberNames[1]}` })
    .tap()
  await conflictPopup.getByRole('button', { name: '确认' }).tap()
  await expect(page.getByText('1条采用服务器数据，1条保留本机待重新上传')).toBeVisible()
  await expect(conflictPopup).toBeHidden()

  // The next synchronisation doesn't ask again.
  await runSync(page, sample, dataKinds)
  await expect(conflictPopup).toBeHidden()

  const storedHouseholds = await closeAppAndReadDatabase(
    page,
    host,
    `SELECT headCertNum, uploadStatus, json_array_length(data, '$.familyMemberList') AS people FROM familyFile
     WHERE headCertNum IN ('${keptHousehold.headCertNum}', '${replacedHousehold.headCertNum}') ORDER BY uploadStatus`,
  )
  expect(storedHouseholds).toEqual([
    {
      headCertNum: replacedHousehold.headCertNum,
      uploadStatus: '已上传',
      people: replacedHousehold.familyMemberList.length,
    },
    {
      headCertNum: keptHousehold.headCertNum,
      uploadStatus: '未上传',
      people: keptHousehold.familyMemberList.length + 1,
    },
  ])
})
