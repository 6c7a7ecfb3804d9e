/** How the doctor's settings take up what the server sends. */

import { isRecord, toRecords } from '@/common/values'
import { APP_OPTION_CONFIG_SYNC_KEYS, parseOptionConfig } from '@/config/settings'
import type { SetOptions } from '@/config/types'

/** Changes the options in place; an entry's `value` counts even when it is false, 0, empty or null. */
export function applyAppOptionConfigValueOverrides(options: SetOptions, optionConfig: unknown): SetOptions {
  const entries = parseOptionConfig(optionConfig)
  for (const key of APP_OPTION_CONFIG_SYNC_KEYS) {
    const value = entries[key]?.value
    if (value !== undefined) Object.assign(options, { [key]: value })
  }
  return options
}

/** Servers send settings as a record or as a list of keys and values. */
export function toSettingsRecord(sent: unknown): Record<string, unknown> {
  if (Array.isArray(sent)) return Object.fromEntries(toRecords(sent).map(({ key, value }) => [key, value]))
  return isRecord(sent) ? sent : {}
}

export function mergeSetOptions(current: SetOptions, update: unknown): SetOptions {
  const merged: SetOptions = { ...current, ...toSettingsRecord(update) }
  applyAppOptionConfigValueOverrides(merged, merged.appOptionConfig)
  return {
    ...merged,
    houseNumCheck: merged.houseNumCheck !== false,
    personSignSelfServicePackage: merged.personSignSelfServicePackage === true,
  }
}
