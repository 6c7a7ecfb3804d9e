/** What the doctor chooses before a synchronisation. It is remembered for the next one, without the password. */
import { getStorageSyncFormat } from '@/common/storage'
import { isRecord } from '@/common/values'
import { platform } from '@/platform'
import { type Credentials, digestOf } from './credentials'

export interface SyncForm extends Credentials {
  /** The platform's address. */
  posturl: string
  /** 0 asks the system platform, 1 the client platform. */
  tongbType: number
  /** Codes of the kinds of data. */
  dataType: string[]
  /** The screen stays on. */
  keepConstant: boolean
}

export const NO_ADDRESS = 'http://'

export function restoreSyncForm(): SyncForm {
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

export function storeSyncForm(form: SyncForm): void {
  const { password, ...kept } = form
  platform.storage.set('syncInfo', { ...kept, passwordMd5: digestOf(form) })
}

/** The address as it is meant: people leave out the beginning, and keyboards add a blank at the end. */
export function toServerAddress(typed: string): string {
  const address = typed.trim()
  if (!address || address === NO_ADDRESS || address === 'https://') return address
  return (/^https?:\/\//i.test(address) ? address : `http://${address}`).replace(/\/+$/, '')
}
