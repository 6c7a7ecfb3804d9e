import { toText } from '@/common/values'
import { platform } from '@/platform'
import { parseRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import type { ChoiceStorageKey } from '@/store/choices'

/** Whom `DeDoctorSelectPicker` has remembered under this key, else whoever is logged in. */
export function getDefaultDoctor(storageKey: ChoiceStorageKey): { name: string; doctorNo: string } {
  const remembered = parseRecord(platform.storage.get(storageKey))
  const { name, doctorNo } = remembered ?? useAppStore().userInfo.doctorInfo ?? {}
  return { name: toText(name), doctorNo: toText(doctorNo) }
}
