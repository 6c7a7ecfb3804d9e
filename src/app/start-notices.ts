/** Shows notices before the first page appears. */
import { tryAcquireTabLock, waitForTabLock } from '@/platform/browser/single-tab'

const START_FAILED_MESSAGE =
  '应用没有打开。请重新打开；如果仍然如此，请检查网络和设备的存储空间，并联系管理员。已保存的记录没有删除。'
const INSECURE_ADDRESS_MESSAGE = '请用 https 开头的地址打开应用：浏览器只允许这样的地址在设备上保存数据。'

function showNotice(text: string): HTMLElement {
  const notice = document.createElement('p')
  notice.className = 'start-notice'
  notice.setAttribute('role', 'alert')
  notice.textContent = text
  document.body.append(notice)
  return notice
}

/** Shows a notice if an error occurs before the first page appears. Otherwise, the screen would stay empty. */
export function showStartErrors(): void {
  addEventListener('error', () => {
    if (!document.querySelector('main, .start-notice'))
      showNotice(isSecureContext ? START_FAILED_MESSAGE : INSECURE_ADDRESS_MESSAGE)
  })
}

/** Resolves as soon as this page may use the stored data. Until then, a notice asks the doctor to use the other tab. */
export async function waitForOtherTabToClose(): Promise<void> {
  if (await tryAcquireTabLock()) return
  const notice = showNotice('应用已在另一个窗口打开。请回到那个窗口继续使用；关闭它以后，这里会自动打开。')
  await waitForTabLock()
  notice.remove()
}
