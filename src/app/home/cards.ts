/** Which cards the home page shows for this account, and what a tap on one of them opens. */
import { getTownsVillagesList, getUserInfo } from '@/config/cache'
import { getHostSettings } from '@/config/host-settings'
import type { UserInfo } from '@/config/records'
import type { MenuModule } from '@/navigation/menu'
import { findPage, SETTINGS, WEB_VIEW } from '@/navigation/registry'
import { platform } from '@/platform'
import type { MenuPermission } from '@/store/permissions'
import { totalMenuList } from '../menus'

/** Open to accounts whose server says nothing about them. */
const OPEN_BY_DEFAULT = new Set([
  'followvisit',
  'householdsign',
  'pages/demo/followList/recordList',
  'pages/demo/followList/highblood-followList',
  'pages/demo/followList/sugar-followList',
  'pages/demo/followList/highblood-mindList',
  'pages/demo/followList/sugar-mindList',
  'pages/demo/followList/personSignList',
])

export function hasMenuPermission(key: string, permission: MenuPermission): boolean {
  const bare = key.replace(/^\//, '')
  const answers = [permission.get(key), permission.get(bare)]
  if (!key || answers.includes(false)) return false
  return answers.includes(true) || OPEN_BY_DEFAULT.has(bare)
}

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

export function buildCards(permission: MenuPermission, withCheckup: boolean): MenuModule[] {
  const allowed = totalMenuList(withCheckup)
    .filter(({ id }) => hasMenuPermission(id, permission))
    .map((module) => ({
      ...module,
      pageList: module.pageList.filter(({ url }) => hasMenuPermission(url, permission)),
    }))
  return [...allowed, ...fixedModules()]
}

/** Who is logged in, and for which villages. */
export function loginAccountTip(user: UserInfo = getUserInfo()): string {
  const divisionId = String(platform.storage.get('divisionId') ?? '')
  const village =
    divisionId && getTownsVillagesList().find(({ villageCode }) => String(villageCode) === divisionId)
  return [user.account, user.doctorInfo?.name, village && `所属网格：${village.villageName}`]
    .filter(Boolean)
    .join(' | ')
}
