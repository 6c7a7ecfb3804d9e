/** The synchronisation form. Its values are stored for the next time, except for the password. */

import { getPasswordDigest } from '@/api/credentials'
import { INITIAL_ADDRESS, type ServerLogin } from '@/api/server'
import { getStorageSyncFormat } from '@/common/storage'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'

/** The option for data that isn't about residents, such as users and dictionaries. */
export const REFERENCE_DATA_CODE = '1'

export interface SyncForm extends ServerLogin {
  /** Codes of the selected options. */
  dataType: string[]
  /** Whether the screen stays on. */
  keepConstant: boolean
}

export function readSyncForm(): SyncForm {
  const storedForm = getStorageSyncFormat('syncInfo')
  const form = {
    account: '',
    passwordMd5: '',
    tongbType: 0,
    dataType: [],
    keepConstant: true,
    ...(isRecord(storedForm) ? (storedForm as Partial<SyncForm>) : {}),
    password: '',
  }
  return { ...form, posturl: form.posturl || INITIAL_ADDRESS }
}

export function saveSyncForm(form: SyncForm): void {
  const { password, ...formWithoutPassword } = form
  platform.storage.set('syncInfo', { ...formWithoutPassword, passwordMd5: getPasswordDigest(form) })
}
