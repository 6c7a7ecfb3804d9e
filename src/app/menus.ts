/**
 * The modules of the home page with their menus. An entry is offered once its page is in the page table; what the
 * account may open is asked elsewhere.
 */
import { findPage } from '@/navigation/registry'
import type { MenuEntry, MenuModule } from '@/store/menu'

const lists = '/pages/demo/followList'
const forms = '/pages/demo/fang'

type EntryRow = [name: string, name1: string, type: string, url: string, url1: string, routeKey: string]

const entry = ([name, name1, type, url, url1, routeKey]: EntryRow): MenuEntry => ({
  name,
  name1,
  type,
  url,
  url1,
  routeKey,
})

const checkup: MenuEntry = {
  ...entry(['体检管理', '个人体检', '8', '/pages/demo/tijian/tjList', '/pages/demo/kvo/index', 'tijian']),
  subOptions: [
    { name: '体检列表', url: '/pages/demo/tijian/tjList' },
    { name: '体检', url: '/pages/demo/kvo/index' },
  ],
}

const followUps: readonly MenuEntry[] = (
  [
    ['档案列表', '个人档案', '1', `${lists}/recordList`, '/pages/demo/info/index', 'profile'],
    [
      '药食同源',
      '药食同源随访',
      '11',
      '/pages/demo/dietary/tcm-dietary-list',
      '/pages/demo/dietary/tcm-dietary-form',
      'tcm-dietary',
    ],
    [
      '高血压列表',
      '高血压随访',
      '2',
      `${lists}/highblood-followList`,
      `${forms}/heightVisit`,
      'hypertension-followup',
    ],
    [
      '糖尿病列表',
      '糖尿病随访',
      '3',
      `${lists}/sugar-followList`,
      `${forms}/diabetesVisit`,
      'diabetes-followup',
    ],
    [
      '一般人群列表',
      '一般人群随访',
      '12',
      `${lists}/common-followList`,
      `${forms}/commonVisit`,
      'common-followup',
    ],
    ['慢阻肺列表', '慢阻肺随访', '9', `${lists}/copd-followList`, `${forms}/copdVisit`, 'copd-followup'],
    [
      '高血压专档',
      '高血压专档',
      '4',
      `${lists}/highblood-mindList`,
      `${forms}/heightDiagnose`,
      'hypertension-archive',
    ],
    [
      '糖尿病专档',
      '糖尿病专档',
      '5',
      `${lists}/sugar-mindList`,
      `${forms}/diabetesDiagnose`,
      'diabetes-archive',
    ],
    ['慢阻肺专档', '慢阻肺专档', '10', `${lists}/copd-mindList`, `${forms}/copdDiagnose`, 'copd-archive'],
    ['个人签约管理', '个人签约', '7', `${lists}/personSignList`, `${forms}/personSign`, 'person-sign'],
    ['家庭医生签约', '家庭医生签约', '6', `${forms}/familyList`, `${forms}/familyInfo`, 'family-sign'],
  ] satisfies EntryRow[]
).map(entry)

const contracts: readonly MenuEntry[] = (
  [
    ['个人档案', '个人档案', '1', `${lists}/recordList`, '/pages/demo/info/index', 'profile'],
    ['家庭档案管理', '家庭档案', '2', `${forms}/familyList`, `${forms}/familyInfo`, 'family-file'],
    ['个人签约管理', '个人签约', '3', `${lists}/personSignList`, `${forms}/personSign`, 'person-sign'],
  ] satisfies EntryRow[]
).map(entry)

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
        page('体检', '1', '/pages/demo/kvo/index'),
        page('体检列表', '2', '/pages/demo/tijian/tjList'),
      ],
    },
    {
      id: '/medicine',
      name: '老年人中医药',
      index: 0,
      pageList: [
        page('中医药', '1', '/pages/demo/tijian/kvotcm'),
        page('中医药列表', '2', '/pages/demo/tijian/kvotcmList'),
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
