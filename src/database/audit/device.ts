import { platform } from '@/platform'

let cachedDeviceInfo = ''

/** Returns the device's model and system as JSON text, or an empty text if they can't be read. */
export async function getDeviceInfo(): Promise<string> {
  if (cachedDeviceInfo) return cachedDeviceInfo
  try {
    const {
      platform: name = '',
      brand = '',
      model = '',
      system = '',
      version = '',
    } = await platform.runtime.systemInfo()
    cachedDeviceInfo = JSON.stringify({ platform: name, brand, model, system, version })
  } catch (error) {
    console.warn('读取设备信息失败', error)
  }
  return cachedDeviceInfo
}
