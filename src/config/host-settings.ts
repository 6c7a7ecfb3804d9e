/** Addresses that whoever runs the host has set, kept so that they are known without a network too. */
import { platform } from '@/platform'

export interface HostSettings {
  /** Stands ready where a doctor enters the server's address. */
  platform?: string
  /** The outside page that shows the ECG garments. */
  ecg?: string
}

const KEY = 'hostSettings'

export const getHostSettings = (): HostSettings =>
  (platform.storage.get(KEY) as HostSettings | undefined) ?? {}

export async function refreshHostSettings(): Promise<void> {
  try {
    const { status, data } = await platform.http.request({ url: '/settings.json', timeout: 5_000 })
    if (status === 200 && data && typeof data === 'object') platform.storage.set(KEY, data)
  } catch {
    // Without a network the ones from last time hold.
  }
}
