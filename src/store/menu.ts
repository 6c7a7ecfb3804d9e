import type { MenuPermission } from './permissions'

/** An entry of a module's menu: a list page and the page that shows one resident's record of that kind. */
export interface MenuEntry {
  name: string
  /** What the entry is called while a resident's record is open. */
  name1?: string
  /** Tells the entries of one module apart. */
  type: string
  url: string
  url1?: string
  routeKey?: string
  isExternal?: boolean
  externalUrl?: string
}

/** A card of the home page. */
export interface MenuModule {
  /** Begins with a slash. */
  id: string
  name: string
  /** The position of the entry that a tap on the card opens. */
  index: number
  img?: string
  pageList: MenuEntry[]
}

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

/** Whether the account may open a module or a page. Servers leave out the slash before its address. */
export function hasMenuPermission(key: string, permission: MenuPermission): boolean {
  const bare = key.replace(/^\//, '')
  const answers = [permission.get(key), permission.get(bare)]
  if (!key || answers.includes(false)) return false
  return answers.includes(true) || OPEN_BY_DEFAULT.has(bare)
}
