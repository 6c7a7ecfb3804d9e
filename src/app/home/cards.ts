/** Builds the cards of the home page, depending on the account's permissions. */
import { getHostSettings } from '@/config/host-settings'
import type { SetOptions, UserInfo } from '@/config/types'
import { getGridName } from '@/dictionary/dictionary-options'
import { findPage, SETTINGS_PAGE, WEB_VIEW_PAGE } from '@/navigation/registry'
import { platform } from '@/platform'
import { hasMenuPermission, type MenuModule } from '@/store/menu'
import type { MenuPermission } from '@/store/permissions'
import { totalMenuList } from '../menus'

/**
 * Returns the cards that need no permission. Each depends on the device instead: 心电衣 on a
 * configured host, the settings on a registered page.
 */
function getUnrestrictedModules(): MenuModule[] {
  const { ecg } = getHostSettings()
  // Built even without a host, but then left out of the result below.
  const ecgMonitorEntry = {
    name: '心电衣',
    type: '1',
    url: WEB_VIEW_PAGE,
    isExternal: true,
    externalUrl: `${ecg}/?#/patientManagement/monitorList`,
  }
  return [
    ...(ecg ? [{ id: '/ecg-cloth', name: '心电衣', index: 0, pageList: [ecgMonitorEntry] }] : []),
    ...(findPage(SETTINGS_PAGE)
      ? [
          {
            id: '/shezhi',
            name: '设置',
            index: 0,
            pageList: [{ name: '设置', type: '1', url: SETTINGS_PAGE }],
          },
        ]
      : []),
  ]
}

/**
 * Checks the module first and then each of its pages. A permitted module without a permitted page
 * keeps its card with an empty list. The modules are copied, so filtering doesn't change the lists
 * from `totalMenuList`.
 */
export function createHomeCards(permission: MenuPermission, settings: SetOptions): MenuModule[] {
  const permittedModules = totalMenuList(settings)
    .filter(({ id }) => hasMenuPermission(id, permission))
    .map((module) => ({
      ...module,
      pageList: module.pageList.filter(({ url }) => hasMenuPermission(url, permission)),
    }))
  return [...permittedModules, ...getUnrestrictedModules()]
}

/** Returns the name of the grid that the doctor last selected in a list. */
function getSelectedGridName(): string {
  // A grid name that can't be read must not keep the rest of the line from showing.
  try {
    return getGridName(platform.storage.get('divisionId'))
  } catch (error) {
    console.warn('加载账号网格信息失败:', error)
    return ''
  }
}

/** Returns the line below the cards, such as "demo | 周明慧 | 所属网格：河湾村". */
export function loginAccountTip({ account, doctorInfo }: UserInfo): string {
  const gridName = getSelectedGridName()
  // Missing parts are dropped together with their separator. An empty grid name also drops its
  // label: an account `demo` without doctor and grid gives just "demo".
  return [account, doctorInfo?.name, gridName && `所属网格：${gridName}`].filter(Boolean).join(' | ')
}
