import { kindsWith, recordKinds } from '@/records/kinds'
import type { MenuName } from '@/records/record-kind'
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

/** The address of each module, under which the server allows or forbids it. */
export const MODULE_IDS: Readonly<Record<MenuName, string>> = {
  checkups: '/jktj',
  constitutions: '/medicine',
  followUps: '/followvisit',
  contracts: '/householdsign',
}

/** Servers leave out the slash before an address. */
const bareAddress = (address: string): string => address.replace(/^\//, '')

/** Modules and lists for accounts whose server says nothing about them. */
const OPEN_BY_DEFAULT = new Set([
  ...[MODULE_IDS.followUps, MODULE_IDS.contracts].map(bareAddress),
  ...kindsWith('isOpenByDefault', 'list').map((name) => bareAddress(recordKinds[name].list)),
])

/** Whether the account may open a module or a page. */
export function hasMenuPermission(key: string, permission: MenuPermission): boolean {
  const bare = bareAddress(key)
  const answers = [permission.get(key), permission.get(bare)]
  if (!key || answers.includes(false)) return false
  return answers.includes(true) || OPEN_BY_DEFAULT.has(bare)
}
