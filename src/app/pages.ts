/*
 * Builds the table of the application's pages. The fixed pages are listed by hand, while those for
 * records and lists are derived from recordKinds when this module loads. The fixed pages use
 * import() inside a function, so their code isn't loaded until load is called.
 */
import {
  BLANK_PAGE,
  HOME_PAGE,
  LOGIN_PAGE,
  NOT_FOUND_PAGE,
  type PageEntry,
  SETTINGS_PAGE,
  SPIROMETER_TEST_PAGE,
  WEB_VIEW_PAGE,
} from '@/navigation/registry'
import type { PageLoader } from '@/platform'
import { type KindsWithLoader, recordKinds } from '@/records/kinds'
import { MODULE_IDS } from '@/store/menu'

interface PageLoaders {
  showPage: PageLoader
  showList: PageLoader
}
/**
 * This type makes both loaders readable on every kind. Kinds without the loader in question are
 * skipped below, so they get no page.
 */
const kinds: KindsWithLoader<PageLoaders> = recordKinds

/** Pages that show a single record. They can save it before the doctor switches to another record of the resident. */
const recordPages = Object.values(kinds).flatMap(
  ({ showPage: load, page: path, name, title = name, detailTitle = title, menu }): PageEntry[] =>
    load
      ? [{ path, title, detailTitle, savesOnSwitch: true, load, ...(menu && { module: MODULE_IDS[menu] }) }]
      : [],
)

/**
 * A list page needs a loader and a path, as a kind may lack either. Without a listTitle, the title
 * is the name followed by 列表, so 随访 would become 随访列表.
 */
const listPages = Object.values(kinds).flatMap(
  ({ showList: load, list: path, name, listTitle: title = `${name}列表` }): PageEntry[] =>
    load && path ? [{ path, title, load }] : [],
)

// biome-ignore format: a table reads best with a line for each page
export const pages: PageEntry[] = [
  { path: LOGIN_PAGE, title: '登录', header: false, entry: true, load: () => import('./login/LoginPage.vue') },
  { path: HOME_PAGE, title: '', entry: true, load: () => import('./home/HomePage.vue') },
  { path: WEB_VIEW_PAGE, title: '', header: false, load: () => import('./webview/WebViewPage.vue') },
  { path: SETTINGS_PAGE, title: '设置', keepsMenu: true, load: () => import('@/modules/settings/page.vue') },
  { path: SPIROMETER_TEST_PAGE, title: 'COPD蓝牙测试', keepsMenu: true, load: () => import('@/diagnostics/SpirometerTest.vue') },
  { path: BLANK_PAGE, title: '泄漏二分探针', header: false, entry: true, load: () => import('@/diagnostics/BlankPage.vue') },
  { path: NOT_FOUND_PAGE, title: 'Not Found', keepsMenu: true, load: () => import('./MissingPage.vue') },
  ...recordPages,
  ...listPages,
]
