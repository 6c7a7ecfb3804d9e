import { platform } from '@/platform'

let known = ''

/** The device in a JSON text, as the audit log keeps it; the empty text when it can't be read. */
export async function getDeviceInfo(): Promise<string> {
  if (known) return known
  try {
    const {
      platform: name = '',
      brand = '',
      model = '',
      system = '',
      version = '',
    } = await platform.runtime.systemInfo()
    known = JSON.stringify({ platform: name, brand, model, system, version })
  } catch (error) {
    console.warn('读取设备信息失败', error)
  }
  return known
}
