/*
 * Runs the region functions against a database opened on the test platform. Each test stores
 * regions with `updateBladeRegionDB` and reads them back through the query functions, so the SQL
 * is tested too.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { getRegionPath, queryRegionData, updateBladeRegionDB } from './regions'

let testPlatform: ReturnType<typeof installTestPlatform>

beforeEach(async () => {
  // Only the date is faked. Real timers keep running, so awaited work that depends on them can
  // still finish.
  vi.useFakeTimers({ toFake: ['Date'] })
  // The same message is shown only once within two seconds, so each test starts later than the last one.
  vi.setSystemTime(Date.now() + 10_000)
  testPlatform = installTestPlatform()
  await openDatabase()
})

/**
 * The apostrophe checks that names are bound as values, and the text "1" that a level sent as text
 * is still found by the number 1.
 */
const province = { code: '43', name: "O'省", regionLevel: '1', sort: 2 }

it('replaces all regions, and stores only the last of those that share a code', async () => {
  await updateBladeRegionDB([{ code: '11', name: '旧', regionLevel: 1 }])
  await updateBladeRegionDB([
    { ...province, name: '先来的' },
    province,
    { code: '', name: '无代码', regionLevel: 1 },
    { code: '45', name: '无序号', regionLevel: 1, sort: '' },
    { code: '44', name: '同序号', regionLevel: 1, sort: 2 },
    { code: '4301', name: '市', parentCode: "4' OR '1'='1", regionLevel: 2 },
  ])
  // "11" is gone with the old regions. "45" comes first because its empty `sort` is stored as
  // null, which SQLite sorts before numbers; "43" and "44" tie at 2, so their codes decide.
  expect(await queryRegionData(0)).toEqual([
    { code: '45', name: '无序号' },
    { code: '43', name: "O'省" },
    { code: '44', name: '同序号' },
  ])
  expect(await queryRegionData(1, "4' OR '1'='1")).toEqual([{ code: '4301', name: '市' }])
  expect(await queryRegionData(1, '')).toEqual([])
})

it('keeps the stored regions if none of the new ones has a code', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await updateBladeRegionDB([province])
  // Throws before the transaction starts, so the `DELETE` never runs.
  await updateBladeRegionDB([{ code: '' }])
  expect(await queryRegionData(0)).toHaveLength(1)
  expect(testPlatform.feedback.toasts).toEqual(['区划数据更新完成', '区划数据入库失败'])
})

it('ignores an update while another one is running', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // The first call sets its flag before its first `await`, so the second finds it set and returns.
  await Promise.all([updateBladeRegionDB([province]), updateBladeRegionDB([])])
  expect(await queryRegionData(0)).toHaveLength(1)
})

it('returns the codes from the province down to a region', async () => {
  const villageCodes = { provinceCode: '43', cityCode: '4301', districtCode: '430102', townCode: '430102001' }
  await updateBladeRegionDB([
    { ...villageCodes, code: 'v', villageCode: 'v', regionLevel: 5 },
    { ...villageCodes, code: 'group', villageCode: 'v', regionLevel: 6 },
    { code: 'bare', ancestors: '0,43,4301', regionLevel: 3 },
  ])
  const upperCodes = Object.values(villageCodes)
  expect(await getRegionPath('v')).toEqual([...upperCodes, 'v'])
  // Level 6 lies below the village, so the region's own code is appended.
  expect(await getRegionPath('group')).toEqual([...upperCodes, 'v', 'group'])
  // Without level codes, the path comes from `ancestors`, minus the root "0".
  expect(await getRegionPath('bare')).toEqual(['43', '4301', 'bare'])
  expect(await getRegionPath('unknown')).toEqual([])
})
