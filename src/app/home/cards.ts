/** Which cards the home page shows for this account, and what a tap on one of them opens. */
import { getHostSettings } from '@/config/host-settings'
import type { SetOptions, UserInfo } from '@/config/types'
import { gridName } from '@/dictionary/dict-data'
import { findPage, SETTINGS, WEB_VIEW } from '@/navigation/registry'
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
    url: WEB_VIEW,
    isExternal: true,
    externalUrl: `${ecg}/?#/patientManagement/monitorList`,
  }
  return [
    ...(ecg ? [{ id: '/ecg-cloth', name: '心电衣', index: 0, pageList: [monitorList] }] : []),
    ...(findPage(SETTINGS)
      ? [{ id: '/shezhi', name: '设置', index: 0, pageList: [{ name: '设置', type: '1', url: SETTINGS }] }]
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
    return gridName(platform.storage.get('divisionId'))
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
