/**
 * A link or a bookmark may name a page that no menu leads to: "#/pages/demo/tijian/niao". It opens above the home page,
 * once somebody is logged in.
 */
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { parseAddress } from '@/platform/address'
import { useUserStore } from '@/store/user'

export async function openLinkedPage(): Promise<void> {
  // Whoever sends a link decides which page opens, and nothing of what it shows.
  const { path } = parseAddress(location.hash.slice(1))
  if (!path) return
  history.replaceState(history.state, '', location.pathname)
  if (findPage(path) && !findPage(path)?.entry) await platform.navigation.open(path)
}

/** For a bookmark that is opened while the application runs. Without a login it waits for the home page. */
export const watchLinks = (): void =>
  addEventListener('hashchange', () => {
    if (useUserStore().isTokenValid()) void openLinkedPage()
  })
