/** Every page that can be opened. Titles, flags and modules are read from here by header, router and store. */
import {
  BLANK,
  HOME,
  LOGIN,
  MISSING,
  type PageEntry,
  SETTINGS,
  SPIROMETER_TEST,
  WEB_VIEW,
} from '@/navigation/registry'
import type { PageLoader } from '@/platform'
import { type KindsLoading, recordKinds } from '@/records/kinds'
import { MODULE_IDS } from '@/store/menu'

interface WithPages {
  showPage: PageLoader
  showList: PageLoader
}
const kinds: KindsLoading<WithPages> = recordKinds

/** Shows one record, and can save it when the doctor moves on to another of the resident's. */
const recordPages = Object.values(kinds).flatMap(
  ({ showPage: load, page: path, name, title = name, detailTitle = title, menu }): PageEntry[] =>
    load
      ? [{ path, title, detailTitle, savesOnSwitch: true, load, ...(menu && { module: MODULE_IDS[menu] }) }]
      : [],
)

const recordLists = Object.values(kinds).flatMap(
  ({ showList: load, list: path, name, listTitle: title = `${name}列表` }): PageEntry[] =>
    load && path ? [{ path, title, load }] : [],
)

// biome-ignore format: a table reads best with a line for each page
export const pages: PageEntry[] = [
  { path: LOGIN, title: '登录', header: false, entry: true, load: () => import('./login/LoginPage.vue') },
  { path: HOME, title: '', entry: true, load: () => import('./home/HomePage.vue') },
  { path: WEB_VIEW, title: '', header: false, load: () => import('./webview/WebViewPage.vue') },
  { path: SETTINGS, title: '设置', keepsMenu: true, load: () => import('@/modules/settings/page.vue') },
  { path: SPIROMETER_TEST, title: 'COPD蓝牙测试', keepsMenu: true, load: () => import('@/diagnostics/SpirometerTest.vue') },
  { path: BLANK, title: '泄漏二分探针', header: false, entry: true, load: () => import('@/diagnostics/BlankPage.vue') },
  { path: MISSING, title: 'Not Found', keepsMenu: true, load: () => import('./MissingPage.vue') },
  ...recordPages,
  ...recordLists,
]
