/**
 * The modules of the home page with their menus. An entry is offered once its page is in the page table; what the
 * account may open is asked elsewhere.
 */
import { isSettingOn } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import { findPage } from '@/navigation/registry'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import type { MenuName } from '@/records/record-kind'
import { type MenuEntry, type MenuModule, MODULE_IDS } from '@/store/menu'

const kinds: readonly RecordKind[] = Object.values(recordKinds)

const opens = ({ url }: MenuEntry) => findPage(url) !== undefined

/** The lists of a module; `name1` is what an entry is called while a resident's record is open. */
const menuOf = (module: MenuName, settings: SetOptions): MenuEntry[] =>
  kinds
    .flatMap(({ name: name1, list: url = '', page: url1, way, menus }) => {
      const line = menus?.[module]
      if (!line || (line.ifSet && !isSettingOn(settings[line.ifSet]))) return []
      return { name: line.name, name1, type: line.type, url, url1, routeKey: way?.key }
    })
    .filter(opens)

/** A module for one kind of records, without a way between a resident's records. */
function pagesOf(kind: RecordKindName, name: string): MenuEntry[] {
  const { page, list = '' }: RecordKind = recordKinds[kind]
  const entries = [
    { name, type: '1', url: page },
    { name: `${name}列表`, type: '2', url: list },
  ]
  return entries.filter(opens)
}

/** Modules whose pages the server allows or forbids, in the order of the cards. `index` is what a tap on one opens. */
export function totalMenuList(settings: SetOptions): MenuModule[] {
  const modules: MenuModule[] = [
    { id: MODULE_IDS.checkups, name: '体检', index: 0, pageList: pagesOf('checkup', '体检') },
    {
      id: MODULE_IDS.constitutions,
      name: '老年人中医药',
      index: 0,
      pageList: pagesOf('constitution', '中医药'),
    },
    { id: MODULE_IDS.followUps, name: '随访', index: 0, pageList: menuOf('followUps', settings) },
    { id: MODULE_IDS.contracts, name: '家医签约', index: 1, pageList: menuOf('contracts', settings) },
  ]
  return modules.filter(({ pageList }) => pageList.length)
}

/** What a resident's record page offers when no module has been opened. */
export const getDefaultDetailMenu = (): readonly MenuEntry[] => menuOf('followUps', {})
