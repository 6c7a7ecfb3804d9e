import { toRecords } from '@/common/values'
import type { SettingName } from './settings'
import type { SetOptions } from './types'

/**
 * Returns the server's own version of a questionnaire, if it has one. Some servers send it in a list with their option
 * configuration.
 */
export function getServerQuestionnaire(settings: SetOptions, name: SettingName): unknown {
  return settings[name] || toRecords(settings.appOptionConfig).find(({ key }) => key === name)?.value
}
