/**
 * Opens the page of a link or bookmark, such as "#/pages/demo/tijian/niao", above the home page. Some pages are in no
 * menu and can only be opened this way.
 */
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { normalizePagePath, parseAddress } from '@/platform/address'
import { useUserStore } from '@/store/user'

/** The page to open as soon as the doctor is logged in, or an empty text. */
let linkedPath = ''

/**
 * Saves the linked path and removes it from the browser's address. Otherwise, the back key would open the page again.
 */
function captureLink(): void {
  if (!location.hash) return
  // Ignores the link's parameters, because a stranger may have sent it: it must not decide what the page shows.
  linkedPath = parseAddress(location.hash.slice(1)).path
  history.replaceState(history.state, '', location.pathname)
}

export async function openLinkedPage(): Promise<void> {
  const path = linkedPath
  linkedPath = ''
  // "#/" stands for the home page, which is open already.
  if (normalizePagePath(path) && !findPage(path)?.entry) await platform.navigation.open(path)
}

/**
 * Saves the link with which the application was opened, for `openLinkedPage`. Links that follow open their page at once
 * if the doctor is logged in.
 */
export function watchLinks(): void {
  captureLink()
  addEventListener('hashchange', () => {
    captureLink()
    if (useUserStore().isTokenValid()) void openLinkedPage()
  })
}
