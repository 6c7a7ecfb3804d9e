/*
 * Checks how the server's appSetting parameter is merged into the stored settings, for the shapes
 * in which it can arrive. Each case puts one text into a faked server response, stores two known
 * settings and compares what fetchMergedSettings returns.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { invalidateBigDataCache, setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { fetchMergedSettings } from './server-settings'

const followPhoto = { show: true, value: true, autoSaveLocal: { value: true } }

// In the first case the stored followPhoto changes from false to true, the nested autoSaveLocal
// value becomes a setting of its own, and uploadDrugCategory survives because the server doesn't
// mention it. The second expects the list in its original shape. Empty text leaves the stored
// values alone, whereas unreadable text gives a message.
it.each([
  [
    'a list',
    JSON.stringify([{ key: 'appOptionConfig', value: { followPhoto } }]),
    expect.objectContaining({ followPhoto: true, followPhotoAutoSaveLocal: true, uploadDrugCategory: true }),
  ],
  [
    'a record whose option configuration is a list',
    JSON.stringify({ appOptionConfig: [{ key: 'catAssessmentQuestionnaire', value: { title: 'CAT' } }] }),
    expect.objectContaining({
      appOptionConfig: [{ key: 'catAssessmentQuestionnaire', value: { title: 'CAT' } }],
    }),
  ],
  ['an empty text', '', expect.objectContaining({ followPhoto: false, uploadDrugCategory: true })],
  ['a page instead of JSON', '<html>', expect.stringContaining('没有改变')],
])(
  'returns the merged settings, or an error message, if the server sends %s',
  async (_what, paramValue, expected) => {
    vi.spyOn(console, 'error').mockReturnValue()
    installTestPlatform(async () => ({
      status: 200,
      data: { code: 200, data: [{ paramKey: 'appSetting', paramValue }] },
    }))
    // The store and the cache start afresh before the known settings are written, so no case sees
    // the merged settings of the one before.
    setActivePinia(createPinia())
    invalidateBigDataCache()
    setCachedConfig('sysWebUrl', 'https://server.example')
    setCachedConfig('setOptions', { followPhoto: false, uploadDrugCategory: true })
    expect(await fetchMergedSettings()).toEqual(expected)
  },
)
