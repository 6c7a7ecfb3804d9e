/** The server's permissions for an account: which menus it may open, and which buttons each list page has. */
import type { PermissionItem } from '@/config/types'

export interface ButtonConfig {
  /** In the toolbar above the list, or in each row. */
  location: 'toolbar' | 'table'
  type: 'primary' | 'success' | 'danger' | 'warning' | 'purple' | 'info'
  icon?: string
  label?: string
}

const createToolbarButton = (label: string, icon?: string): ButtonConfig => ({
  location: 'toolbar',
  type: 'primary',
  icon,
  label,
})
const createRowButton = (label: string, type: ButtonConfig['type']): ButtonConfig => ({
  location: 'table',
  type,
  label,
})

export const BUTTON_CONFIG: Readonly<Record<string, ButtonConfig | undefined>> = {
  batchUpload: createToolbarButton('批量上传', 'upload'),
  heightDiagnose: createToolbarButton('专档', 'plus'),
  heightVisit: createToolbarButton('随访', 'plus'),
  diabetesDiagnose: createToolbarButton('专档', 'plus'),
  diabetesVisit: createToolbarButton('随访', 'plus'),
  copdDiagnose: createToolbarButton('专档', 'plus'),
  copdVisit: createToolbarButton('新建常规随访', 'plus'),
  copdActiveVisit: createToolbarButton('新建主动随访', 'plus'),
  'copd-screening-form': createToolbarButton('新建筛查问卷', 'plus'),
  commonVisit: createToolbarButton('随访', 'plus'),
  gotoCreat: createToolbarButton('新建档案', 'plus'),
  openUploadAll: createToolbarButton('一键上传', 'upload'),
  test1: createToolbarButton('体检数据', 'upload'),
  getProfile: createToolbarButton('拉取数据'),
  handleCreate: createRowButton('新建', 'success'),
  handleEdit: createRowButton('编辑', 'primary'),
  handleDel: createRowButton('删除', 'danger'),
  handleSwitch: createRowButton('转换', 'warning'),
  handleGoFamily: createRowButton('签约', 'purple'),
  goPersonSign: createRowButton('签约', 'purple'),
  infoPopupOpen: createRowButton('检查', 'info'),
  batchReset: createToolbarButton('重置状态', 'reload'),
}

/**
 * Used for paths that `BUTTON_CONFIG` doesn't contain, so an unknown button counts as a row button
 * without a label of its own.
 */
const DEFAULT_BUTTON_CONFIG: ButtonConfig = { location: 'table', type: 'primary' }

/** `path` may contain parameters after a question mark. */
export function getButtonConfig(path = ''): ButtonConfig {
  // "handleEdit?a=1" becomes "handleEdit". `split` returns at least one part, even for an empty
  // path, so the assertion holds.
  const key = path.split('?')[0]!
  // Without `hasOwn`, a path such as "constructor" would find a member that every object inherits.
  return (Object.hasOwn(BUTTON_CONFIG, key) && BUTTON_CONFIG[key]) || DEFAULT_BUTTON_CONFIG
}

/** Whether each menu is allowed. Contains every menu twice: by its path and by its code. */
export type MenuPermission = ReadonlyMap<string, boolean>
/** The buttons of each page, by the page's code. */
export type PageButtons = ReadonlyMap<string, readonly PermissionItem[]>

/**
 * The category may arrive as a number or as text, so 2 and "2" both mark a button.
 */
const isButton = (item: PermissionItem) => String(item.category) === '2'

export function parseMenuPermissions(menuList: readonly PermissionItem[]): MenuPermission {
  const isAllowedByKey = new Map<string, boolean>()
  for (const { path, code, isOpen, status } of menuList) {
    // Only the number 0 forbids a menu. A missing value allows it, and so does the text "0".
    const isAllowed = isOpen !== 0 && status !== 0
    // An empty path or code is skipped. If a key occurs again, the later item decides.
    for (const key of [path, code]) if (key) isAllowedByKey.set(key, isAllowed)
  }
  return isAllowedByKey
}

export function groupButtonsByPage(menuList: readonly PermissionItem[]): PageButtons {
  // Identifiers are compared as text, so the parent 1 is found by "1" too.
  const itemById = new Map(menuList.map((item) => [String(item.id), item]))
  // `parentId` may hold the parent's identifier or its code. The identifier is tried first, and
  // the search by code passes over buttons, so that a button can't become a page.
  const findParent = ({ parentId }: PermissionItem) =>
    itemById.get(String(parentId)) ?? menuList.find((item) => item.code === parentId && !isButton(item))

  const buttonsByPageCode = new Map<string, PermissionItem[]>()
  for (const item of menuList) {
    // A button without a parent, or whose parent is unknown or has no code, belongs to no page and
    // is left out.
    const code = isButton(item) && item.parentId ? findParent(item)?.code : undefined
    if (code) buttonsByPageCode.set(code, [...(buttonsByPageCode.get(code) ?? []), item])
  }
  // Sorts the lists built above in place, so `menuList` keeps its order. A missing `sort` counts
  // as 0, and buttons with equal values stay in the order in which they were received.
  for (const list of buttonsByPageCode.values()) list.sort((a, b) => (a.sort ?? 0) - (b.sort ?? 0))
  return buttonsByPageCode
}
