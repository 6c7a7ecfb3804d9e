/**
 * A link or a bookmark may name a page that no menu leads to: "#/pages/demo/tijian/niao". It opens above the home page,
 * once somebody is logged in.
 */
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { normalizePagePath, parseAddress } from '@/platform/address'
import { useUserStore } from '@/store/user'

/** Waits until it can be opened. */
let linked = ''

/** The browser's address forgets the page at once: the back key would open it again. */
function takeLink(): void {
  if (!location.hash) return
  // Whoever sends a link decides which page opens, and nothing of what it shows.
  linked = parseAddress(location.hash.slice(1)).path
  history.replaceState(history.state, '', location.pathname)
}

export async function openLinkedPage(): Promise<void> {
  const path = linked
  linked = ''
  // "#/" is the home page.
  if (normalizePagePath(path) && !findPage(path)?.entry) await platform.navigation.open(path)
}

/** A link may also be opened while the application runs. Without a login it waits for the home page. */
export function watchLinks(): void {
  takeLink()
  addEventListener('hashchange', () => {
    takeLink()
    if (useUserStore().isTokenValid()) void openLinkedPage()
  })
}
