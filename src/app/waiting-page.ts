import { claimDevice, whenDeviceIsFree } from '@/platform/browser/single-tab'

/** Resolves once this page may use the stored data. Until then it says where the application is open. */
export async function waitForTheDevice(): Promise<void> {
  if (await claimDevice()) return
  const notice = document.createElement('p')
  notice.className = 'already-open'
  notice.setAttribute('role', 'alert')
  notice.textContent = '应用已在另一个窗口打开。请回到那个窗口继续使用；关闭它以后，这里会自动打开。'
  document.body.append(notice)
  await whenDeviceIsFree()
  notice.remove()
}
