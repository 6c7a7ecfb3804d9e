/** Merges settings from the server into the doctor's settings. */

import { isRecord, toRecords } from '@/common/values'
import { APP_OPTION_CONFIG_SYNC_KEYS, parseOptionConfig } from '@/config/settings'
import type { SetOptions } from '@/config/types'

/**
 * Overwrites settings with the values that the server imposes, even if these are false, 0, empty or null. Changes
 * `options` itself.
 */
export function applyAppOptionConfigValueOverrides(options: SetOptions, optionConfig: unknown): SetOptions {
  const serverOptions = parseOptionConfig(optionConfig)
  for (const key of APP_OPTION_CONFIG_SYNC_KEYS) {
    const value = serverOptions[key]?.value
    if (value !== undefined) Object.assign(options, { [key]: value })
  }
  return options
}

/** Accepts a record or a list of keys and values, because servers send both. */
export function toSettingsRecord(received: unknown): Record<string, unknown> {
  if (Array.isArray(received))
    return Object.fromEntries(toRecords(received).map(({ key, value }) => [key, value]))
  return isRecord(received) ? received : {}
}

export function mergeSetOptions(currentOptions: SetOptions, update: unknown): SetOptions {
  const mergedOptions: SetOptions = { ...currentOptions, ...toSettingsRecord(update) }
  applyAppOptionConfigValueOverrides(mergedOptions, mergedOptions.appOptionConfig)
  return {
    ...mergedOptions,
    houseNumCheck: mergedOptions.houseNumCheck !== false,
    personSignSelfServicePackage: mergedOptions.personSignSelfServicePackage === true,
  }
}
