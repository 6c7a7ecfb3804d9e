/*
 * Checks which cards and pages the home page shows for a server's permission list, and the account
 * line below them. The test platform, the host setting and the registered pages are set up once
 * and shared by all cases, so the order of the statements matters.
 */
import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import type { PermissionItem } from '@/config/types'
import { registerPages, SETTINGS_PAGE } from '@/navigation/registry'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { parseMenuPermissions } from '@/store/permissions'
import { createHomeCards, loginAccountTip } from './cards'

installTestPlatform()
// The card for 心电衣 appears only if this address is set.
platform.storage.set('hostSettings', { ecg: 'https://ecg.example' })

/**
 * The settings card depends on its page being registered here.
 */
const pagePaths = [
  SETTINGS_PAGE,
  '/pages/demo/tijian/tjList',
  '/pages/demo/followList/recordList',
  '/pages/demo/followList/highblood-followList',
  '/pages/demo/followList/copd-followList',
  '/pages/demo/followList/personSignList',
  '/pages/demo/fang/familyList',
]
registerPages(
  pagePaths.map((path) => ({ path, title: '', load: () => Promise.reject(new Error('not opened')) })),
)

const createPermissions = (...paths: string[]): PermissionItem[] =>
  paths.map((path) => ({ path, isOpen: 1, status: 1 }))
/**
 * These cards ignore the permissions and come after the permitted ones.
 */
const alwaysShownCards = { 心电衣: ['心电衣'], 设置: ['设置'] }

// In the second row 体检 stays as an empty card, because the module is allowed but none of its pages
// are. 随访 is forbidden as a module, so its allowed page doesn't show either.
it.each<[string, PermissionItem[], boolean, Record<string, string[]>]>([
  [
    'sends no permissions',
    [],
    false,
    {
      随访: ['档案列表', '高血压列表', '个人签约管理'],
      家医签约: ['个人档案', '个人签约管理'],
      ...alwaysShownCards,
    },
  ],
  [
    'allows a module without its pages, and forbids another one',
    [
      ...createPermissions('jktj', 'pages/demo/followList/copd-followList'),
      { path: '/followvisit', isOpen: 0 },
    ],
    false,
    { 体检: [], 家医签约: ['个人档案', '个人签约管理'], ...alwaysShownCards },
  ],
  [
    'allows the check-ups, and a setting moves them to the visits',
    [
      ...createPermissions('pages/demo/tijian/tjList', 'pages/demo/fang/familyList'),
      { path: 'householdsign', status: 0 },
    ],
    true,
    { 随访: ['档案列表', '高血压列表', '个人签约管理', '体检管理', '家庭医生签约'], ...alwaysShownCards },
  ],
])(
  'shows the existing pages that the account may open if the server %s',
  (_case, menuList, followupNavPhysical, cards) => {
    const shownCards = createHomeCards(parseMenuPermissions(menuList), { followupNavPhysical }).map(
      ({ name, pageList }) => [name, pageList.map((page) => page.name)],
    )
    // Comparing lists of pairs also checks the order of the cards, which comparing objects would
    // not.
    expect(shownCards).toEqual(Object.entries(cards))
  },
)

it('shows the account, the doctor and the selected grid, if there are any', () => {
  // Has to run before a grid is stored, or the line would contain its name.
  expect(loginAccountTip({})).toBe('')
  setCachedConfig('townsVillagesList', [{ villageCode: '43', villageName: '河湾村' }])
  platform.storage.set('divisionId', '43')
  const tip = loginAccountTip({ account: 'demo', doctorInfo: { name: '周明慧' } })
  expect(tip).toBe('demo | 周明慧 | 所属网格：河湾村')
})
