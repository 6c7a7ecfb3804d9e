import { cp, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { encodings } from '../server/files'
import { startHost } from '../server/host'
import {
  expect,
  newDeviceOptions,
  openApp,
  phoneOptions,
  test,
  waitUntilStoredForOffline,
} from './support/app'
import { openList, openListFromHome } from './support/lists'
import { logIn, synchronise } from './support/login'
import { readIdNumber } from './support/page'

const visiblePage = (page: Page) => page.locator('main:visible')
const moduleCards = (page: Page) => visiblePage(page).locator('.module')
const button = (page: Page, name: string) => visiblePage(page).getByRole('button', { name, exact: true })

test.describe('on a phone', () => {
  test.use({ ...phoneOptions, ...newDeviceOptions })

  test('opens lists and records, asks before it leaves a changed record, and closes with the back key', async ({
    page,
    context,
    sample,
  }) => {
    test.slow()
    const editButton = visiblePage(page).getByRole('button', { name: '编辑' }).first()
    const systolicInput = visiblePage(page)
      .getByRole('group', { name: '血压(mmHg)' })
      .getByRole('textbox')
      .first()
    const ecgUrl = 'http://ecg.example'
    await context.route('**/settings.json', (route) =>
      route.fulfill({ json: { platform: sample.url, ecg: ecgUrl } }),
    )
    await context.route(`${ecgUrl}/**`, (route) =>
      route.fulfill({ contentType: 'text/html', body: '<h1>monitor</h1>' }),
    )

    await test.step('synchronise, log in, and show the modules', async () => {
      await openApp(page)
      await synchronise(page, sample, ['系统数据', '个人档案', '随访数据'])
      await logIn(page, sample)
      await expect(moduleCards(page)).toHaveText([
        '体检',
        '老年人中医药',
        '随访',
        '家医签约',
        '心电衣',
        '设置',
      ])
      await expect(visiblePage(page)).toContainText('demo | 周明慧')
    })

    await test.step('open a visit only once with a double tap', async () => {
      await openListFromHome(page, '高血压随访')
      await expect(visiblePage(page).locator('[aria-current=page]')).toHaveText('高血压随访')
      await editButton.dblclick()
      await expect(button(page, '返回列表')).toBeVisible()
    })

    await test.step('ask before a changed visit is left by the header or the back key', async () => {
      await systolicInput.fill('199')
      const leaveActions = [
        () => button(page, '首页').tap(),
        async () => {
          await button(page, '更多操作').tap()
          await page.getByText('退出登录').tap()
        },
      ]
      for (const tryToLeave of leaveActions) {
        await tryToLeave()
        await page.getByRole('dialog').getByRole('button', { name: '取消' }).tap()
        await expect(systolicInput).toHaveValue('199')
      }
      await page.goBack()
      await page.getByRole('dialog').getByRole('button', { name: '放弃修改' }).tap()
      await expect(editButton).toBeVisible()
    })

    await test.step('return to the home page with the back key', async () => {
      // Browsers skip history entries that a page adds without a tap. So going back must use up an entry, and add none.
      const readEntryCount = () => page.evaluate(() => history.state.guards)
      const entryCountBefore = await readEntryCount()
      await page.goBack()
      await expect(button(page, '首页')).toHaveAttribute('aria-current', 'page')
      expect(await readEntryCount()).toBe(entryCountBefore - 1)
      await page.goForward()
      await expect(button(page, '首页')).toHaveAttribute('aria-current', 'page')
    })

    await test.step('open the ECG monitor, and return', async () => {
      await button(page, '心电衣').tap()
      await expect(page.frameLocator('iframe').getByText('monitor')).toBeVisible()
      await button(page, '< 返回系统').tap()
    })

    await test.step('log out, and close the application with the back key', async () => {
      await button(page, '更多操作').tap()
      await page.getByText('退出登录').tap()
      await expect(visiblePage(page).getByPlaceholder('密码')).toBeVisible()
      await page.goBack()
      await expect(page).toHaveURL('about:blank')
    })
  })
})

test('opens a diabetes visit of the selected resident from the header, and returns to it from the settings', async ({
  page,
}) => {
  await openList(page, '高血压随访')

  // Creates a visit for one resident, and then selects another.
  const visitRows = visiblePage(page).getByRole('row')
  const diabeticRow = visitRows.filter({ hasText: '糖' }).first()
  const [idNumber, residentName] = [
    await readIdNumber(diabeticRow),
    await diabeticRow.locator('strong').innerText(),
  ]
  await visitRows.filter({ hasNotText: idNumber }).nth(1).getByRole('button', { name: '新建' }).tap()
  await expect(page).toHaveTitle('新建高血压随访 - Wendril')
  const field = (name: string) => visiblePage(page).getByRole('group', { name, exact: true })
  const idNumberInput = field('身份证号').getByRole('combobox')
  await expect(idNumberInput).not.toHaveValue('')
  await idNumberInput.fill(idNumber)
  await visiblePage(page).getByRole('option', { name: idNumber }).tap()
  await expect(field('姓名').getByRole('combobox')).toHaveValue(residentName)
  const [systolicInput, diastolicInput] = await field('血压(mmHg)').getByRole('textbox').all()
  await systolicInput!.fill('142')
  await diastolicInput!.fill('88')
  await button(page, '糖尿病随访').tap()
  await page.getByRole('dialog').getByRole('button', { name: '保存并切换' }).tap()
  const glucoseInput = field('空腹血糖值').getByRole('textbox')
  await expect(glucoseInput).toBeVisible()
  await expect(idNumberInput).toHaveValue(idNumber)

  // The browser asks before a reload discards typed values.
  await glucoseInput.fill('9.9')
  const dialogPromise = page.waitForEvent('dialog')
  const reloadPromise = page.reload({ timeout: 2000 }).catch(() => {})
  await (await dialogPromise).dismiss()
  await reloadPromise

  await button(page, '更多操作').tap()
  await page.getByText('设置', { exact: true }).tap()
  await expect(page).toHaveTitle('设置 - Wendril')
  await button(page, '糖尿病随访').tap()
  await expect(glucoseInput).toHaveValue('9.9')
  await page.goBack()
  await page.getByRole('dialog').getByRole('button', { name: '放弃修改' }).tap()
  await expect(page).toHaveTitle('高血压随访列表 - Wendril')

  // Presses the back key twice, before the application handles the first press.
  await page.evaluate(() => history.go(-2))
  await expect(button(page, '首页')).toHaveAttribute('aria-current', 'page')
})

test('shows stored data in the debugging tools, but no passwords', async ({ page }) => {
  await openApp(page)
  await expect(visiblePage(page)).toContainText('demo')
  await visiblePage(page).getByRole('button', { name: '设置', exact: true }).tap()
  await visiblePage(page).getByRole('switch', { name: '调试工具' }).tap()

  await visiblePage(page).getByRole('combobox', { name: '点击查看数据库' }).tap()
  await page.getByRole('option', { name: /^system_config/ }).tap()
  const databaseViewer = page.getByRole('dialog', { name: '数据库查看器' })
  await databaseViewer.getByRole('button', { name: /^system_config/ }).tap()
  await expect(databaseViewer.getByRole('row', { name: /loginInfo/ })).toContainText('"passwordMd5":"***"')

  await databaseViewer.getByRole('tab', { name: '缓存 (Storage)' }).tap()
  await databaseViewer.getByPlaceholder('搜索 Key...').fill('USERinfolist')
  await databaseViewer.getByRole('button', { name: /^userInfoList/ }).tap()
  await expect(databaseViewer).toContainText('"password": "***"')
  await databaseViewer.getByRole('button', { name: '关闭' }).tap()

  await visiblePage(page).getByRole('button', { name: '配置数据' }).tap()
  const configPopup = page.getByRole('dialog', { name: '配置数据' })
  await expect(configPopup).toContainText('"account": "demo"')
  await expect(configPopup).not.toContainText('passwordMd5')
  await configPopup.getByRole('button', { name: '复制' }).tap()
  await expect(page.getByRole('status').filter({ hasText: '已复制到剪贴板' })).toBeVisible()
})

test('offers a new version at the start, and installs it only on request', async ({
  page,
  host,
}, testInfo) => {
  await openApp(page)
  await waitUntilStoredForOffline(page)
  await host.stop()

  const newVersionFolder = testInfo.outputPath('newer')
  await cp('dist', newVersionFolder, { recursive: true })
  const replaceInFile = async (fileName: string, pattern: RegExp, replacement: string) => {
    const path = join(newVersionFolder, fileName)
    await writeFile(path, (await readFile(path, 'utf8')).replace(pattern, replacement))
    for (const { ending } of encodings) await rm(path + ending)
  }
  await replaceInFile('index.html', /<body>/, '<body class="newer">')
  await replaceInFile('sw.js', /(url:"index.html",revision:")\w+/, '$1newer')
  const port = Number(new URL(host.url).port)
  const newVersionHost = await startHost({
    folder: newVersionFolder,
    port,
    allowedOrigins: [],
    version: 3_000_000_000,
  })

  await page.reload()
  const updateDialog = page.getByRole('dialog').filter({ hasText: '检测到有新版本' })
  await updateDialog.getByText('最新版本：3000000000').tap()
  await page.goBack()
  await expect(updateDialog).toBeHidden()
  await page.reload()
  await expect(updateDialog).toBeVisible()
  await expect(page.locator('body')).not.toHaveClass(/newer/)
  await updateDialog.getByRole('button', { name: '更新' }).tap()
  await expect(page.locator('body')).toHaveClass(/newer/)
  await newVersionHost.close()
})
