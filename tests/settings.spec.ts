import type { Page } from '@playwright/test'
import { expect, openApp, phoneOptions, test } from './support/app'
import { openList, openListFromHome, rows } from './support/lists'
import { field, readIdNumber, tapSave, topPage } from './support/page'
import { holdReply } from './support/sample'

test.use(phoneOptions)

const dialog = (page: Page, text: string) => page.getByRole('dialog').filter({ hasText: text })
const button = (page: Page, name: string) => topPage(page).getByRole('button', { name, exact: true })

test('restores a deleted visit, which a recovery from the journal doesn’t duplicate', async ({ page }) => {
  await openApp(page)

  await button(page, '设置').tap()
  await topPage(page).getByRole('button', { name: '恢复已删数据' }).tap()
  await dialog(page, '当前没有可恢复的已删除数据').getByRole('button', { name: '知道了' }).tap()
  await topPage(page).getByRole('button', { name: '返回' }).tap()

  await openListFromHome(page, '高血压随访')
  await expect(rows(page)).toHaveCount(20)
  await topPage(page).getByRole('button', { name: '查看历史' }).tap()
  const listTotalText = topPage(page).getByText('总人数')
  await expect(listTotalText).not.toHaveText('总人数：50 人')
  const listTotalBefore = await listTotalText.innerText()
  await rows(page).first().getByRole('button', { name: '更多操作' }).tap()
  await page.getByText('删除', { exact: true }).tap()
  await page.getByRole('dialog').getByRole('button', { name: '确定' }).tap()
  await expect(listTotalText).not.toHaveText(listTotalBefore)

  await page.getByRole('button', { name: '首页' }).tap()
  await button(page, '设置').tap()
  await topPage(page).getByRole('button', { name: '恢复已删数据' }).tap()
  await expect(dialog(page, '恢复已删除数据')).toContainText('随访记录：1 条')
  await dialog(page, '恢复已删除数据').getByRole('button', { name: '开始恢复' }).tap()
  await dialog(page, '已恢复 1 条数据').getByRole('button', { name: '知道了' }).tap()

  await topPage(page).getByRole('button', { name: '日志恢复' }).tap()
  await dialog(page, '从日志恢复数据').getByRole('button', { name: '开始恢复' }).tap()
  await expect(dialog(page, '恢复完成')).toContainText('失败 0 条')
  await dialog(page, '恢复完成').getByRole('button', { name: '确定' }).tap()

  await topPage(page).getByRole('button', { name: '返回' }).tap()
  await openListFromHome(page, '高血压随访')
  await expect(listTotalText).toHaveText(listTotalBefore)
})

test('exports and deletes a damaged database file', async ({ page }) => {
  await openApp(page)
  await page.evaluate(async () => {
    const root = await navigator.storage.getDirectory()
    const documents = await root.getDirectoryHandle('documents', { create: true })
    const folder = await documents.getDirectoryHandle('damaged', { create: true })
    const file = await folder.getFileHandle('korvel-20260501-080000.db', { create: true })
    const writable = await file.createWritable()
    await writable.write('SQLite')
    await writable.close()
  })
  await button(page, '设置').tap()
  const damagedFileButton = topPage(page).getByRole('button', { name: '损坏的原数据文件' })
  await damagedFileButton.tap()
  const downloadPromise = page.waitForEvent('download')
  await page.getByRole('button', { name: '导出文件' }).tap()
  expect((await downloadPromise).suggestedFilename()).toBe('korvel-20260501-080000.db')
  await damagedFileButton.tap()
  await page.getByRole('button', { name: '删除文件' }).tap()
  await dialog(page, '删除后无法找回').getByRole('button', { name: '删除', exact: true }).tap()
  await expect(damagedFileButton).toBeHidden()
})

test('removes a resident’s duplicate archive, and scans again if an upload has changed it meanwhile', async ({
  page,
}) => {
  test.slow()
  await openList(page, '个人档案')
  const certNumId = await readIdNumber(rows(page).first())
  const archiveRows = topPage(page).getByRole('row').filter({ hasText: certNumId })
  await archiveRows.getByRole('button', { name: '编辑' }).tap()
  await topPage(page).getByRole('group', { name: '本人电话' }).getByRole('textbox').fill('13800138000')
  await tapSave(page)
  await expect(topPage(page).locator('[inert]')).toHaveCount(0)
  await page.getByRole('button', { name: '返回列表' }).tap()

  await topPage(page).getByRole('button', { name: '更多操作', exact: true }).last().tap()
  await page.getByText('新建档案').tap()
  await topPage(page).getByRole('group', { name: '居民姓名' }).getByRole('combobox').fill(certNumId)
  await page.getByRole('option').filter({ hasText: certNumId }).tap()
  await tapSave(page)
  await page.getByRole('button', { name: '仍要另存一份' }).tap()
  await expect(topPage(page).locator('[inert]')).toHaveCount(0)
  await page.getByRole('button', { name: '返回列表' }).tap()
  await expect(archiveRows).toHaveCount(2)

  const releaseReply = await holdReply(page, 'uploadBaseInfo')
  await archiveRows.last().getByRole('checkbox').tap()
  await topPage(page).getByRole('button', { name: '批量上传' }).tap()
  await page.getByRole('button', { name: '首页' }).tap()
  await button(page, '设置').tap()
  await topPage(page).getByRole('button', { name: '清理重复档案' }).tap()
  const cleanUpPopup = page.getByRole('dialog', { name: '清理重复档案' })
  await cleanUpPopup.getByRole('radio').first().tap()
  releaseReply()
  await expect(page.getByRole('status').filter({ hasText: '成功：1条' })).toBeVisible()
  await cleanUpPopup.getByRole('button', { name: '清理未保留的 1 份' }).tap()
  await dialog(page, '其中 1 份已上传后台').getByRole('button', { name: '确认清理' }).tap()
  await dialog(page, '数据已变化').getByRole('button', { name: '重新扫描' }).tap()

  await expect(cleanUpPopup.getByRole('radio', { name: '已上传后台' })).toBeChecked()
  await cleanUpPopup.getByRole('button', { name: '清理未保留的 1 份' }).tap()
  await dialog(page, '将保留 1 组各 1 份').getByRole('button', { name: '确认清理' }).tap()
  await dialog(page, '已清理 1 份重复档案').getByRole('button', { name: '知道了' }).tap()
  await topPage(page).getByRole('button', { name: '返回' }).tap()
  await openListFromHome(page, '个人档案')
  await expect(archiveRows).toHaveCount(1)
  await expect(archiveRows).toContainText('已上传')
})

test('hides the photo field by a setting, and shows it again with the server’s settings', async ({
  page,
}) => {
  await openApp(page)
  await button(page, '设置').tap()
  const photoSetting = field(page, '随访拍照')
  await expect(photoSetting.getByRole('radio', { name: '开启' })).toBeChecked()
  await photoSetting.getByRole('radio', { name: '关闭' }).tap()
  // Leaves without saving. The application asks, and then saves the setting.
  await topPage(page).getByRole('button', { name: '返回' }).tap()
  await page.getByRole('dialog', { name: '有未保存的修改' }).getByRole('button', { name: '保存后退出' }).tap()
  await openListFromHome(page, '高血压随访')
  await topPage(page).getByRole('row').nth(1).getByRole('button', { name: '新建' }).tap()
  await expect(field(page, '血压(mmHg)')).toBeVisible()
  await expect(field(page, '拍照')).toHaveCount(0)

  await page.getByRole('button', { name: '更多操作', exact: true }).tap()
  await page.getByRole('menuitem', { name: '设置' }).tap()
  await topPage(page).getByRole('button', { name: '更新设置' }).tap()
  await expect(photoSetting.getByRole('radio', { name: '开启' })).toBeChecked()
  await topPage(page).getByRole('button', { name: '返回', exact: true }).tap()
  await expect(field(page, '拍照')).toBeVisible()
})
