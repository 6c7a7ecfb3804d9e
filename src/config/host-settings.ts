/** What the host has told, kept so that it is known without a network too. */
import { platform } from '@/platform'

export interface HostSettings {
  /** Stands ready where a doctor enters the server's address. */
  platform?: string
  /** The outside page that shows the ECG garments. */
  ecg?: string
  /** When it told this, by its own clock. */
  time?: number
}

const KEY = 'hostSettings'

export const getHostSettings = (): HostSettings =>
  (platform.storage.get(KEY) as HostSettings | undefined) ?? {}

/** What is deleted for its age goes by this: a device's own clock may be months ahead. */
export const getTrustedTime = (): number => Math.min(Date.now(), getHostSettings().time ?? Date.now())

/** Answers what the host has just told, if it did. */
export async function refreshHostSettings(): Promise<HostSettings | undefined> {
  try {
    const { status, data } = await platform.http.request({ url: '/settings.json', timeout: 5_000 })
    if (status !== 200 || !data || typeof data !== 'object') return undefined
    platform.storage.set(KEY, data)
    return data
  } catch {
    // Without a network the ones from last time hold.
    return undefined
  }
}
