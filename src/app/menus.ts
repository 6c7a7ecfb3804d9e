/**
 * The modules of the home page with their menus. An entry is offered once its page is in the page table; what the
 * account may open is asked elsewhere.
 */
import { findPage } from '@/navigation/registry'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import type { MenuEntry, MenuModule } from '@/store/menu'

/** `name1` is what the entry is called while a resident's record is open; `type` tells the entries of a module apart. */
function entry(
  kind: RecordKindName,
  type: string,
  name: string,
  name1: string = recordKinds[kind].name,
): MenuEntry {
  const { list = '', page, routeKey }: RecordKind = recordKinds[kind]
  return { name, name1, type, url: list, url1: page, routeKey }
}

const checkup: MenuEntry = {
  ...entry('checkup', '8', '体检管理'),
  subOptions: [
    { name: '体检列表', url: recordKinds.checkup.list },
    { name: '体检', url: recordKinds.checkup.page },
  ],
}

const followUps: readonly MenuEntry[] = [
  entry('profile', '1', '档案列表'),
  entry('dietary', '11', '药食同源'),
  entry('hypertension', '2', '高血压列表'),
  entry('diabetes', '3', '糖尿病列表'),
  entry('general', '12', '一般人群列表'),
  entry('copd', '9', '慢阻肺列表'),
  entry('hypertensionArchive', '4', '高血压专档'),
  entry('diabetesArchive', '5', '糖尿病专档'),
  entry('copdArchive', '10', '慢阻肺专档'),
  entry('contract', '7', '个人签约管理'),
  entry('householdContract', '6', '家庭医生签约'),
]

const contracts: readonly MenuEntry[] = [
  entry('profile', '1', '个人档案'),
  entry('household', '2', '家庭档案管理'),
  entry('contract', '3', '个人签约管理'),
]

/** Modules without a way between a resident's records. */
const page = (name: string, type: string, url: string): MenuEntry => ({ name, type, url })

const opens = ({ url }: MenuEntry) => findPage(url) !== undefined

/** The check-up entry stands before the last one, for accounts whose settings ask for it. */
const followUpMenu = (withCheckup: boolean) =>
  withCheckup ? [...followUps.slice(0, -1), checkup, ...followUps.slice(-1)] : followUps

/** Modules whose pages the server allows or forbids, in the order of the cards. */
export function totalMenuList(withCheckup: boolean): MenuModule[] {
  const modules: MenuModule[] = [
    {
      id: '/jktj',
      name: '体检',
      index: 0,
      pageList: [
        page('体检', '1', recordKinds.checkup.page),
        page('体检列表', '2', recordKinds.checkup.list),
      ],
    },
    {
      id: '/medicine',
      name: '老年人中医药',
      index: 0,
      pageList: [
        page('中医药', '1', recordKinds.constitution.page),
        page('中医药列表', '2', recordKinds.constitution.list),
      ],
    },
    { id: '/followvisit', name: '随访', index: 0, pageList: [...followUpMenu(withCheckup)] },
    { id: '/householdsign', name: '家医签约', index: 1, pageList: [...contracts] },
  ]
  return modules
    .map((module) => ({ ...module, pageList: module.pageList.filter(opens) }))
    .filter(({ pageList }) => pageList.length)
}

/** What a resident's record page offers when no module has been opened. */
export const defaultDetailMenu = (): readonly MenuEntry[] => followUps.filter(opens)
