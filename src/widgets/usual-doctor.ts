import { text } from '@/common/values'
import { platform } from '@/platform'
import { readRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import type { ChoiceKey } from '@/store/choices'

/** Whom `DeDoctorSelectPicker` has remembered under this key, else whoever is logged in. */
export function usualDoctor(storageKey: ChoiceKey): { name: string; doctorNo: string } {
  const remembered = readRecord(platform.storage.get(storageKey))
  const { name, doctorNo } = remembered ?? useAppStore().userInfo.doctorInfo ?? {}
  return { name: text(name), doctorNo: text(doctorNo) }
}
