/** What the doctor chooses before a synchronisation. It is remembered for the next one, without the password. */

import { getPasswordDigest } from '@/api/credentials'
import { NO_ADDRESS, type ServerLogin } from '@/api/server'
import { getStorageSyncFormat } from '@/common/storage'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'

/** The kind of data that isn't about residents. */
export const REFERENCE_DATA_CODE = '1'

export interface SyncForm extends ServerLogin {
  /** Codes of the kinds of data. */
  dataType: string[]
  /** The screen stays on. */
  keepConstant: boolean
}

export function readSyncForm(): SyncForm {
  const stored = getStorageSyncFormat('syncInfo')
  const form = {
    account: '',
    passwordMd5: '',
    tongbType: 0,
    dataType: [],
    keepConstant: true,
    ...(isRecord(stored) ? (stored as Partial<SyncForm>) : {}),
    password: '',
  }
  return { ...form, posturl: form.posturl || NO_ADDRESS }
}

export function saveSyncForm(form: SyncForm): void {
  const { password, ...kept } = form
  platform.storage.set('syncInfo', { ...kept, passwordMd5: getPasswordDigest(form) })
}
