import { beforeEach, expect, it, vi } from 'vitest'
import { openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { getRegionPath, queryRegionData, updateBladeRegionDB } from './regions'

let device: ReturnType<typeof installTestPlatform>

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  // A message that repeats the last one within two seconds isn't shown.
  vi.setSystemTime(Date.now() + 10_000)
  device = installTestPlatform()
  await openDatabase()
})

const province = { code: '43', name: "O'省", regionLevel: '1', sort: 2 }

it('replaces all regions, the later of two with the same code wins', async () => {
  await updateBladeRegionDB([{ code: '11', name: '旧', regionLevel: 1 }])
  await updateBladeRegionDB([
    { ...province, name: '先来的' },
    province,
    { code: '', name: '无代码', regionLevel: 1 },
    { code: '45', name: '无序号', regionLevel: 1, sort: '' },
    { code: '44', name: '同序号', regionLevel: 1, sort: 2 },
    { code: '4301', name: '市', parentCode: "4' OR '1'='1", regionLevel: 2 },
  ])
  expect(await queryRegionData(0)).toEqual([
    { code: '45', name: '无序号' },
    { code: '43', name: "O'省" },
    { code: '44', name: '同序号' },
  ])
  expect(await queryRegionData(1, "4' OR '1'='1")).toEqual([{ code: '4301', name: '市' }])
  expect(await queryRegionData(1, '')).toEqual([])
})

it('keeps the earlier regions when none of the new ones can be stored', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await updateBladeRegionDB([province])
  await updateBladeRegionDB([{ code: '' }])
  expect(await queryRegionData(0)).toHaveLength(1)
  expect(device.feedback.toasts).toEqual(['区划数据更新完成', '区划数据入库失败'])
})

it('drops a list that comes while another is being stored', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  await Promise.all([updateBladeRegionDB([province]), updateBladeRegionDB([])])
  expect(await queryRegionData(0)).toHaveLength(1)
})

it('finds the way from the province down to a region', async () => {
  const village = { provinceCode: '43', cityCode: '4301', districtCode: '430102', townCode: '430102001' }
  await updateBladeRegionDB([
    { ...village, code: 'v', villageCode: 'v', regionLevel: 5 },
    { ...village, code: 'group', villageCode: 'v', regionLevel: 6 },
    { code: 'bare', ancestors: '0,43,4301', regionLevel: 3 },
  ])
  const above = Object.values(village)
  expect(await getRegionPath('v')).toEqual([...above, 'v'])
  expect(await getRegionPath('group')).toEqual([...above, 'v', 'group'])
  expect(await getRegionPath('bare')).toEqual(['43', '4301', 'bare'])
  expect(await getRegionPath('unknown')).toEqual([])
})
