/** What the server allows an account: menus that may be opened, and the buttons of each list page. */
import type { PermissionItem } from '@/config/types'

export interface ButtonConfig {
  /** In the list's tool bar or in each of its rows. */
  location: 'toolbar' | 'table'
  type: 'primary' | 'success' | 'danger' | 'warning' | 'purple' | 'info'
  icon?: string
  label?: string
}

const toolbar = (label: string, icon?: string): ButtonConfig => ({
  location: 'toolbar',
  type: 'primary',
  icon,
  label,
})
const row = (label: string, type: ButtonConfig['type']): ButtonConfig => ({ location: 'table', type, label })

export const BUTTON_CONFIG: Readonly<Record<string, ButtonConfig | undefined>> = {
  batchUpload: toolbar('批量上传', 'upload'),
  heightDiagnose: toolbar('专档', 'plus'),
  heightVisit: toolbar('随访', 'plus'),
  diabetesDiagnose: toolbar('专档', 'plus'),
  diabetesVisit: toolbar('随访', 'plus'),
  copdDiagnose: toolbar('专档', 'plus'),
  copdVisit: toolbar('新建常规随访', 'plus'),
  copdActiveVisit: toolbar('新建主动随访', 'plus'),
  'copd-screening-form': toolbar('新建筛查问卷', 'plus'),
  commonVisit: toolbar('随访', 'plus'),
  gotoCreat: toolbar('新建档案', 'plus'),
  openUploadAll: toolbar('一键上传', 'upload'),
  test1: toolbar('体检数据', 'upload'),
  getProfile: toolbar('拉取数据'),
  handleCreate: row('新建', 'success'),
  handleEdit: row('编辑', 'primary'),
  handleDel: row('删除', 'danger'),
  handleSwitch: row('转换', 'warning'),
  handleGoFamily: row('签约', 'purple'),
  goPersonSign: row('签约', 'purple'),
  infoPopupOpen: row('检查', 'info'),
  batchReset: toolbar('重置状态', 'reload'),
}

const UNKNOWN_BUTTON: ButtonConfig = { location: 'table', type: 'primary' }

/** A button's path may carry parameters after "?". */
export function getButtonConfig(path = ''): ButtonConfig {
  const key = path.split('?')[0]!
  return (Object.hasOwn(BUTTON_CONFIG, key) && BUTTON_CONFIG[key]) || UNKNOWN_BUTTON
}

/** By menu path and by menu code. */
export type MenuPermission = ReadonlyMap<string, boolean>
/** By the code of the page that the buttons belong to. */
export type PageButtons = ReadonlyMap<string, readonly PermissionItem[]>

const isButton = (item: PermissionItem) => String(item.category) === '2'

export function readPermissions(menuList: readonly PermissionItem[]): MenuPermission {
  const permission = new Map<string, boolean>()
  for (const { path, code, isOpen, status } of menuList) {
    const allowed = isOpen !== 0 && status !== 0
    for (const key of [path, code]) if (key) permission.set(key, allowed)
  }
  return permission
}

export function readPageButtons(menuList: readonly PermissionItem[]): PageButtons {
  const byId = new Map(menuList.map((item) => [String(item.id), item]))
  const parentOf = ({ parentId }: PermissionItem) =>
    byId.get(String(parentId)) ?? menuList.find((item) => item.code === parentId && !isButton(item))

  const buttons = new Map<string, PermissionItem[]>()
  for (const item of menuList) {
    const code = isButton(item) && item.parentId ? parentOf(item)?.code : undefined
    if (code) buttons.set(code, [...(buttons.get(code) ?? []), item])
  }
  for (const list of buttons.values()) list.sort((a, b) => (a.sort ?? 0) - (b.sort ?? 0))
  return buttons
}
