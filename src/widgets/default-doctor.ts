import { toText } from '@/common/values'
import { platform } from '@/platform'
import { parseRecord } from '@/records/stored-record'
import { useAppStore } from '@/store/app'
import type { ChoiceStorageKey } from '@/store/remembered-choices'

/** Returns the doctor last selected in `DeDoctorSelectPicker` under this key, or else the logged-in doctor. */
export function getDefaultDoctor(storageKey: ChoiceStorageKey): { name: string; doctorNo: string } {
  const lastSelectedDoctor = parseRecord(platform.storage.get(storageKey))
  const { name, doctorNo } = lastSelectedDoctor ?? useAppStore().userInfo.doctorInfo ?? {}
  return { name: toText(name), doctorNo: toText(doctorNo) }
}
