/** Settings that the host provides. They are stored, so that they are available offline, too. */
import { platform } from '@/platform'

export interface HostSettings {
  /** Server address that is suggested to the doctor. */
  platform?: string
  /** Address of an external page for ECG garments. */
  ecg?: string
  /** The host's clock when it sent these settings, in milliseconds. */
  time?: number
}

const HOST_SETTINGS_KEY = 'hostSettings'

export const getHostSettings = (): HostSettings =>
  (platform.storage.get(HOST_SETTINGS_KEY) as HostSettings | undefined) ?? {}

/**
 * Returns the current time for deciding which data is old enough to delete. A device's clock may be months ahead, so the
 * result is never later than the host's last known time.
 */
export const getTrustedTime = (): number => Math.min(Date.now(), getHostSettings().time ?? Date.now())

/** Returns the new settings, or undefined if the host can't be reached. */
export async function refreshHostSettings(): Promise<HostSettings | undefined> {
  try {
    const { status, data } = await platform.http.request({ url: '/settings.json', timeout: 5_000 })
    if (status !== 200 || !data || typeof data !== 'object') return undefined
    platform.storage.set(HOST_SETTINGS_KEY, data)
    return data
  } catch {
    // Offline, the stored settings stay in use.
    return undefined
  }
}
