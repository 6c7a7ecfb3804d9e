/**
 * The doctor's last choices, which the next form or list starts with. Doctors share tablets, so these choices are
 * deleted when another doctor logs in.
 */
import { platform } from '@/platform'

const REMEMBERED_CHOICE_KEYS = [
  'divisionId',
  'inputter',
  'comCheckAssesDocInfo',
  'kvotcmAssesDocInfo',
  'lastSelectedSigningTeam',
  'lastSelectedSigningDoctor',
] as const

export type ChoiceStorageKey = (typeof REMEMBERED_CHOICE_KEYS)[number] | `${string}_filters`

const isChoiceKey = (key: string) =>
  key.endsWith('_filters') || REMEMBERED_CHOICE_KEYS.some((storageKey) => storageKey === key)

export function deleteRememberedChoices(): void {
  for (const key of platform.storage.keys().filter(isChoiceKey)) platform.storage.remove(key)
}
