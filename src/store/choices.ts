/**
 * What the doctor has chosen last, and begins with the next time. Doctors share a tablet, and nobody works in another
 * one's name or village: it goes when somebody else logs in.
 */
import { platform } from '@/platform'

const KEYS = [
  'divisionId',
  'inputter',
  'comCheckAssesDocInfo',
  'kvotcmAssesDocInfo',
  'lastSelectedSigningTeam',
  'lastSelectedSigningDoctor',
] as const

/** Where the device keeps such a choice. */
export type ChoiceStorageKey = (typeof KEYS)[number] | `${string}_filters`

const isChoice = (key: string) => key.endsWith('_filters') || KEYS.some((one) => one === key)

export function deleteRememberedChoices(): void {
  for (const key of platform.storage.keys().filter(isChoice)) platform.storage.remove(key)
}
