/** Which resident's record each open page shows, so that the header says the right thing after every move. */
import { shallowReactive } from 'vue'
import { type OpenPage, platform } from '@/platform'
import { normalizePagePath } from '@/platform/address'
import { useAppStore } from '@/store/app'

export interface DetailPage {
  certNum: string
  detailTitle: string
  /** The module whose menu the header offers. */
  moduleId: string
}

/** By the page's key on the stack: the same page may be open for two residents at once. */
const detailPages = shallowReactive(new Map<OpenPage['key'], DetailPage>())

export function detailOfTopPage(): DetailPage | undefined {
  const top = platform.navigation.pages().at(-1)
  return top && detailPages.get(top.key)
}

export function rememberDetailPage(address: string, detail: DetailPage): void {
  const route = normalizePagePath(address)
  const page = platform.navigation.pages().findLast((open) => open.route === route)
  if (page) detailPages.set(page.key, detail)
}

export function showDetailMenu(address: string, { certNum, detailTitle }: DetailPage): void {
  const app = useAppStore()
  app.detailMenu({ show: true, certNum, data: address })
  if (detailTitle) app.detailTitle = detailTitle
}

/** Brings the header in line with the page that is on top now. */
export function restoreDetailMenuIfOnDetailPage(): void {
  const top = platform.navigation.pages().at(-1)
  const detail = detailOfTopPage()
  if (top && detail?.certNum) {
    showDetailMenu(top.route, detail)
    return
  }
  const app = useAppStore()
  app.detailMenu({ show: false })
  app.detailTitle = ''
}
