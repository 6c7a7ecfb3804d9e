/** Asks the host for a newer version of the application, and installs it. */

import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { isAppBusy } from '@/guards/app-busy'
import { restartApp } from '@/guards/restart'
import { platform } from '@/platform'
import { fetchNewVersion } from '@/platform/browser/new-version'
import { useAppStore } from '@/store/app'

/** Short, because a late question would interrupt the doctor's work. */
const VERSION_REQUEST_TIMEOUT_MS = 10_000

async function fetchNewestVersion(): Promise<number> {
  const { appName, systemInfo } = useAppStore()
  const query = new URLSearchParams({
    packageName: appName.toLowerCase(),
    currentVersion: String(platform.runtime.versionCode),
    deviceModel: `${systemInfo.brand}_${systemInfo.deviceModel}`,
    deviceId: String(systemInfo.deviceId),
  })
  const { status, data } = await platform.http.request({
    url: `/app/ver/?${query}`,
    timeout: VERSION_REQUEST_TIMEOUT_MS,
  })
  const version = Number.parseInt(String((data as { version?: unknown } | null)?.version), 10)
  if (status !== 200 || Number.isNaN(version)) throw new Error(`获得版本错误了（HTTP ${status}）`)
  return version
}

/**
 * Set `showWaiting` if the doctor has asked for the check. Then failures are reported, too, and that there is no newer
 * version.
 */
export async function checkVerAndUpdata(showWaiting = false, allowCancel = false): Promise<void> {
  const showResult = showWaiting ? $toast : () => {}
  const newestVersion = await (showWaiting
    ? withLoadingMask('正在检测版本更新', fetchNewestVersion)
    : fetchNewestVersion()
  ).catch((error) => console.warn('获得版本错误了，请检查网络', error))

  const currentVersion = platform.runtime.versionCode
  if (!newestVersion) return showResult('检测版本失败')
  if (newestVersion <= currentVersion) return showResult('已经是最新版本')
  const isUpdateConfirmed = await platform.feedback.ask({
    title: '检测到有新版本',
    content: `当前版本：${currentVersion}\n最新版本：${newestVersion}`,
    confirm: '更新',
    cancel: allowCancel ? '取消' : false,
  })
  if (isUpdateConfirmed) await downloadApp()
}

async function downloadApp(): Promise<void> {
  const activateNewVersion = await withLoadingMask('准备下载更新', fetchNewVersion).catch((error) =>
    console.warn('下载更新包失败', error),
  )
  if (!activateNewVersion) return $toast('下载更新包失败')
  $toast('下载更新包完成')
  // If the application is busy, or the doctor continues with unsaved changes, a later start uses the new version.
  if (!isAppBusy()) await restartApp({ reason: 'update' }, activateNewVersion)
}
