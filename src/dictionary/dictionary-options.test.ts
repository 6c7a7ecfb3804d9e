/*
 * Checks how stored villages become picker options, and that the array is reused until the stored
 * list changes.
 */
import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { getTownsVillagesList } from './dictionary-options'

it('converts the villages to options, and returns the same array until others are stored', () => {
  installTestPlatform()
  setCachedConfig('townsVillagesList', [
    { villageCode: '01', villageName: '河东村' },
    { villageCode: '02', villageName: '河西村', text: '河西' },
  ])
  // The second village brings its own `text`, which wins over the one derived from `villageName`.
  const villages = getTownsVillagesList()
  expect(villages).toMatchObject([
    { key: '01', text: '河东村', villageCode: '01' },
    { key: '02', text: '河西' },
  ])
  // `toBe` compares identity, so an equal copy would fail.
  expect(getTownsVillagesList()).toBe(villages)
  setCachedConfig('townsVillagesList', [])
  expect(getTownsVillagesList()).toEqual([])
})
