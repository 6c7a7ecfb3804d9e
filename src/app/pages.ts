/** Every page that can be opened. Titles, flags and modules are read from here by header, router and store. */
import {
  HOME,
  LOGIN,
  MISSING,
  type PageEntry,
  SETTINGS,
  SPIROMETER_TEST,
  WEB_VIEW,
} from '@/navigation/registry'
import type { PageLoader } from '@/platform'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'

/** The modules of the home page, whose menus the pages of their records show. */
const FOLLOW_UPS = '/followvisit'
const CONTRACTS = '/householdsign'
const CHECKUPS = '/jktj'

/** Shows one record, and can save it when the doctor moves on to another of the resident's. */
const record = (
  kind: RecordKindName,
  title: string,
  load: PageLoader,
  others: Partial<PageEntry> = {},
): PageEntry => ({
  path: recordKinds[kind].page,
  title,
  detailTitle: title,
  module: FOLLOW_UPS,
  savesOnSwitch: true,
  load,
  ...others,
})

const list = (kind: RecordKindName, title: string, load: PageLoader): PageEntry => {
  const { list: path = '' }: RecordKind = recordKinds[kind]
  return { path, title, load }
}

// biome-ignore format: a table reads best with a line for each page
export const pages: PageEntry[] = [
  { path: LOGIN, title: '登录', header: false, entry: true, load: () => import('./login/LoginPage.vue') },
  { path: HOME, title: '', entry: true, load: () => import('./home/HomePage.vue') },
  { path: WEB_VIEW, title: '', header: false, load: () => import('./webview/WebViewPage.vue') },
  { path: SETTINGS, title: '设置', keepsMenu: true, load: () => import('@/modules/settings/page.vue') },
  { path: SPIROMETER_TEST, title: 'COPD蓝牙测试', keepsMenu: true, load: () => import('@/diagnostics/SpirometerTest.vue') },
  { path: MISSING, title: 'Not Found', keepsMenu: true, load: () => import('./MissingPage.vue') },

  record('profile', '个人信息档案', () => import('@/modules/archive/page.vue'), { detailTitle: '个人档案' }),
  list('profile', '个人档案列表', () => import('@/modules/archive/list.vue')),

  record('hypertension', '高血压随访', () => import('@/modules/hypertension/page.vue')),
  list('hypertension', '高血压随访列表', () => import('@/modules/hypertension/list.vue')),

  record('diabetes', '糖尿病随访', () => import('@/modules/diabetes/page.vue')),
  list('diabetes', '糖尿病随访列表', () => import('@/modules/diabetes/list.vue')),

  record('copd', '慢阻肺随访', () => import('@/modules/copd/page.vue')),
  list('copd', '慢阻肺随访列表', () => import('@/modules/copd/list.vue')),

  record('copdActive', '慢阻肺主动随访', () => import('@/modules/copd-active/page.vue')),
  list('copdActive', '慢阻肺主动随访列表', () => import('@/modules/copd-active/list.vue')),

  record('copdScreening', '慢阻肺筛查问卷', () => import('@/modules/copd-screening/page.vue')),
  list('copdScreening', '慢阻肺筛查问卷列表', () => import('@/modules/copd-screening/list.vue')),

  list('hypertensionArchive', '高血压专档列表', () => import('@/modules/special-archives/hypertension-list.vue')),
  list('diabetesArchive', '糖尿病专档列表', () => import('@/modules/special-archives/diabetes-list.vue')),
  list('copdArchive', '慢阻肺专档列表', () => import('@/modules/special-archives/copd-list.vue')),

  record('general', '一般人群随访', () => import('@/modules/general/page.vue')),
  list('general', '一般人群随访列表', () => import('@/modules/general/list.vue')),

  record('hypertensionArchive', '高血压建档', () => import('@/modules/special-archives/hypertension-page.vue')),
  record('diabetesArchive', '糖尿病建档', () => import('@/modules/special-archives/diabetes-page.vue')),
  record('copdArchive', '慢阻肺专档', () => import('@/modules/special-archives/copd-page.vue')),

  record('checkup', '体检/健康问诊', () => import('@/modules/checkup/page.vue'), { detailTitle: '体检', module: CHECKUPS }),
  list('checkup', '健康问诊列表', () => import('@/modules/checkup/list.vue')),

  record('household', '家庭档案详情', () => import('@/modules/household/page.vue'), { detailTitle: '家庭档案', module: CONTRACTS }),
  list('household', '家庭档案管理', () => import('@/modules/household/list.vue')),

  record('contract', '个人签约', () => import('@/modules/contract/page.vue'), { detailTitle: '签约', module: CONTRACTS }),
  list('contract', '个人签约列表', () => import('@/modules/contract/list.vue')),
]
