/** Every page that can be opened. Titles, flags and modules are read from here by header, router and store. */
import { HOME, LOGIN, MISSING, type PageEntry, SETTINGS, WEB_VIEW } from '@/navigation/registry'
import { recordKinds } from '@/records/kinds'

/** The module of the home page whose menu these pages show. */
const FOLLOW_UPS = '/followvisit'
const CONTRACTS = '/householdsign'

export const pages: PageEntry[] = [
  { path: LOGIN, title: '登录', header: false, entry: true, load: () => import('./login/LoginPage.vue') },
  { path: HOME, title: '', entry: true, load: () => import('./home/HomePage.vue') },
  { path: WEB_VIEW, title: '', header: false, load: () => import('./webview/WebViewPage.vue') },
  { path: SETTINGS, title: '设置', keepsMenu: true, load: () => import('@/modules/settings/page.vue') },
  { path: MISSING, title: 'Not Found', keepsMenu: true, load: () => import('./MissingPage.vue') },
  {
    path: recordKinds.profile.page,
    title: '个人信息档案',
    detailTitle: '个人档案',
    module: FOLLOW_UPS,
    savesOnSwitch: true,
    load: () => import('@/modules/archive/page.vue'),
  },
  {
    path: recordKinds.hypertension.page,
    title: '高血压随访',
    detailTitle: '高血压随访',
    module: FOLLOW_UPS,
    savesOnSwitch: true,
    load: () => import('@/modules/hypertension/page.vue'),
  },
  {
    path: recordKinds.hypertension.list,
    title: '高血压随访列表',
    load: () => import('@/modules/hypertension/list.vue'),
  },
  {
    path: recordKinds.diabetes.page,
    title: '糖尿病随访',
    detailTitle: '糖尿病随访',
    module: FOLLOW_UPS,
    savesOnSwitch: true,
    load: () => import('@/modules/diabetes/page.vue'),
  },
  {
    path: recordKinds.diabetes.list,
    title: '糖尿病随访列表',
    load: () => import('@/modules/diabetes/list.vue'),
  },
  {
    path: recordKinds.general.page,
    title: '一般人群随访',
    detailTitle: '一般人群随访',
    module: FOLLOW_UPS,
    savesOnSwitch: true,
    load: () => import('@/modules/general/page.vue'),
  },
  {
    path: recordKinds.general.list,
    title: '一般人群随访列表',
    load: () => import('@/modules/general/list.vue'),
    path: recordKinds.contract.page,
    title: '个人签约',
    detailTitle: '签约',
    module: CONTRACTS,
    savesOnSwitch: true,
    load: () => import('@/modules/contract/page.vue'),
  },
  {
    path: recordKinds.contract.list,
    title: '个人签约列表',
    load: () => import('@/modules/contract/list.vue'),
  },
]
