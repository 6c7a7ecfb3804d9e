import { getKindNamesWith, recordKinds } from '@/records/kinds'
import type { MenuName } from '@/records/record-kind'
import type { MenuPermission } from './permissions'

/** An entry of a module's menu. `url` is its list page, `url1` the page that shows a resident's record. */
export interface MenuEntry {
  name: string
  /** The entry's name while a resident's record is open. */
  name1?: string
  /** Unique among the entries of a module. */
  type: string
  url: string
  url1?: string
  routeKey?: string
  isExternal?: boolean
  externalUrl?: string
}

/** A module, shown as a card on the home page. */
export interface MenuModule {
  /** The module's address, with a leading slash. */
  id: string
  name: string
  /** Index of the entry that opens with a tap on the card. */
  index: number
  img?: string
  pageList: MenuEntry[]
}

/** The modules' addresses, by which the server allows or forbids them. */
export const MODULE_IDS: Readonly<Record<MenuName, string>> = {
  checkups: '/jktj',
  constitutions: '/medicine',
  followUps: '/followvisit',
  contracts: '/householdsign',
}

/** Servers may send addresses without the leading slash. */
const removeLeadingSlash = (address: string): string => address.replace(/^\//, '')

/** Modules and lists that are allowed if the server says nothing about them. */
const ADDRESSES_ALLOWED_BY_DEFAULT = new Set([
  ...[MODULE_IDS.followUps, MODULE_IDS.contracts].map(removeLeadingSlash),
  ...getKindNamesWith('isOpenByDefault', 'list').map((name) => removeLeadingSlash(recordKinds[name].list)),
])

/** Returns whether the account may open a module or a page. */
export function hasMenuPermission(key: string, permission: MenuPermission): boolean {
  const address = removeLeadingSlash(key)
  const serverPermissions = [permission.get(key), permission.get(address)]
  if (!key || serverPermissions.includes(false)) return false
  return serverPermissions.includes(true) || ADDRESSES_ALLOWED_BY_DEFAULT.has(address)
}
