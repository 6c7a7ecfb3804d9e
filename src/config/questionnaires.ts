import { toRecords } from '@/common/values'
import type { SettingName } from './settings'
import type { SetOptions } from './types'

/** The server's wording of a questionnaire, if it has one. Some servers send their option configuration as a list. */
export function getServerQuestionnaire(settings: SetOptions, name: SettingName): unknown {
  return settings[name] || toRecords(settings.appOptionConfig).find(({ key }) => key === name)?.value
}
