/** Which cards the home page shows for this account, and what a tap on one of them opens. */
import { getHostSettings } from '@/config/host-settings'
import type { SetOptions, UserInfo } from '@/config/types'
import { getGridName } from '@/dictionary/dict-data'
import { findPage, SETTINGS_PAGE, WEB_VIEW_PAGE } from '@/navigation/registry'
import { platform } from '@/platform'
import { hasMenuPermission, type MenuModule } from '@/store/menu'
import type { MenuPermission } from '@/store/permissions'
import { totalMenuList } from '../menus'

/** For everybody, as far as their pages exist. */
function fixedModules(): MenuModule[] {
  const { ecg } = getHostSettings()
  const monitorList = {
    name: '心电衣',
    type: '1',
    url: WEB_VIEW_PAGE,
    isExternal: true,
    externalUrl: `${ecg}/?#/patientManagement/monitorList`,
  }
  return [
    ...(ecg ? [{ id: '/ecg-cloth', name: '心电衣', index: 0, pageList: [monitorList] }] : []),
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

export function buildCards(permission: MenuPermission, settings: SetOptions): MenuModule[] {
  const allowed = totalMenuList(settings)
    .filter(({ id }) => hasMenuPermission(id, permission))
    .map((module) => ({
      ...module,
      pageList: module.pageList.filter(({ url }) => hasMenuPermission(url, permission)),
    }))
  return [...allowed, ...fixedModules()]
}

/** The village that was chosen last in a list. */
function chosenGrid(): string {
  try {
    return getGridName(platform.storage.get('divisionId'))
  } catch (error) {
    console.warn('加载账号网格信息失败:', error)
    return ''
  }
}

/** Who is logged in, and for which village. */
export function loginAccountTip({ account, doctorInfo }: UserInfo): string {
  const grid = chosenGrid()
  return [account, doctorInfo?.name, grid && `所属网格：${grid}`].filter(Boolean).join(' | ')
}
