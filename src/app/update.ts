/** Asks the host whether it serves a newer version of the application, and changes over to it. */

import { $toast } from '@/common/toast'
import { withLoadingMask } from '@/common/waiting'
import { isAppBusy } from '@/guards/at-work'
import { restartApp } from '@/guards/restart'
import { platform } from '@/platform'
import { fetchNewVersion } from '@/platform/browser/new-version'
import { useAppStore } from '@/store/app'

/** A late answer would interrupt the doctor in the middle of something. */
const QUERY_LIMIT_MS = 10_000

/** The version that the host serves. */
async function getNewestVersion(): Promise<number> {
  const { appName, systemInfo } = useAppStore()
  const query = new URLSearchParams({
    packageName: appName.toLowerCase(),
    currentVersion: String(platform.runtime.versionCode),
    deviceModel: `${systemInfo.brand}_${systemInfo.deviceModel}`,
    deviceId: String(systemInfo.deviceId),
  })
  const { status, data } = await platform.http.request({
    url: `/app/ver/?${query}`,
    timeout: QUERY_LIMIT_MS,
  })
  const version = Number.parseInt(String((data as { version?: unknown } | null)?.version), 10)
  if (status !== 200 || Number.isNaN(version)) throw new Error(`获得版本错误了（HTTP ${status}）`)
  return version
}

/** With `showWaiting` somebody asked and is told how it went; at the start only a newer version is worth a word. */
export async function checkVerAndUpdata(showWaiting = false, allowCancel = false): Promise<void> {
  const tell = showWaiting ? $toast : () => {}
  const newest = await (showWaiting
    ? withLoadingMask('正在检测版本更新', getNewestVersion)
    : getNewestVersion()
  ).catch((error) => console.warn('获得版本错误了，请检查网络', error))

  const current = platform.runtime.versionCode
  if (!newest) return tell('检测版本失败')
  if (newest <= current) return tell('已经是最新版本')
  const agreed = await platform.feedback.ask({
    title: '检测到有新版本',
    content: `当前版本：${current}\n最新版本：${newest}`,
    confirm: '更新',
    cancel: allowCancel ? '取消' : false,
  })
  if (agreed) await downloadApp()
}

async function downloadApp(): Promise<void> {
  const putInUse = await withLoadingMask('准备下载更新', fetchNewVersion).catch((error) =>
    console.warn('下载更新包失败', error),
  )
  if (!putInUse) return $toast('下载更新包失败')
  $toast('下载更新包完成')
  // Who stays with unsaved changes, or is synchronising, gets the new version at a later start.
  if (!isAppBusy()) await restartApp({ reason: 'update' }, putInUse)
}
