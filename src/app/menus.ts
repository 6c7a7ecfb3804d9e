/**
 * Creates the modules of the home page with their menus, from the kinds of records. Leaves out entries whose page isn't
 * registered.
 */
import { isSettingOn } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { findPage } from '@/navigation/registry'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import type { MenuName } from '@/records/record-kind'
import { type MenuEntry, type MenuModule, MODULE_IDS } from '@/store/menu'

const kinds: readonly RecordKind[] = Object.values(recordKinds)

const hasPage = ({ url }: MenuEntry) => findPage(url) !== undefined

/** Returns the menu of a module with several kinds of records. */
const createModuleMenu = (module: MenuName, settings: SetOptions): MenuEntry[] =>
  kinds
    .flatMap(({ name: name1, list: url = '', page: url1, way, menus }) => {
      const menuEntry = menus?.[module]
      if (!menuEntry || (menuEntry.ifSet && !isSettingOn(settings[menuEntry.ifSet]))) return []
      return { name: menuEntry.name, name1, type: menuEntry.type, url, url1, routeKey: way?.key }
    })
    .filter(hasPage)

/** Returns the menu of a module with a single kind of records: the page for a new record, and the list. */
function createSingleKindMenu(kind: RecordKindName, name: string): MenuEntry[] {
  const { page, list = '' }: RecordKind = recordKinds[kind]
  const entries = [
    { name, type: '1', url: page },
    { name: `${name}列表`, type: '2', url: list },
  ]
  return entries.filter(hasPage)
}

/** Returns the modules that depend on the server's permissions, in the order of the cards. */
export function totalMenuList(settings: SetOptions): MenuModule[] {
  const modules: MenuModule[] = [
    { id: MODULE_IDS.checkups, name: '体检', index: 0, pageList: createSingleKindMenu('checkup', '体检') },
    {
      id: MODULE_IDS.constitutions,
      name: '老年人中医药',
      index: 0,
      pageList: createSingleKindMenu('constitution', '中医药'),
    },
    { id: MODULE_IDS.followUps, name: '随访', index: 0, pageList: createModuleMenu('followUps', settings) },
    {
      id: MODULE_IDS.contracts,
      name: '家医签约',
      index: 1,
      pageList: createModuleMenu('contracts', settings),
    },
  ]
  return modules.filter(({ pageList }) => pageList.length)
}

/** Returns the menu of a record page that was opened without a module. */
export const getDefaultDetailMenu = (): readonly MenuEntry[] => createModuleMenu('followUps', {})
