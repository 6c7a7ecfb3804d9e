/**
 * Whose record is open. A page says whom it shows, and says it again when that changes; the header, its menus and
 * the titles read it from here and so follow every move.
 */
import { shallowReactive } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { type OpenPage, platform } from '@/platform'
import { MODULE_IDS } from '@/store/menu'
import { getDetailTitle } from './detail-title'
import { isTopPage } from './page'
import { findPage } from './registry'

interface Shown {
  certNum?: string
  /** What is done with the record: "edit", "create". What the page was opened for, when left out. */
  type?: string
  /** For a page that belongs to no module of its own: the one that the doctor came from. */
  moduleId?: string
}

export interface OpenRecord {
  page: OpenPage
  /** Empty while the record is nobody's. */
  certNum: string
  detailTitle: string
  /** The module whose menu the header offers. */
  moduleId: string
}

/** By the page's key on the stack: the same page may be open for two residents at once. */
const shownBy = shallowReactive(new Map<OpenPage['key'], Shown>())

let latestResident = ''

function say(key: OpenPage['key'], shown: Shown): void {
  shownBy.set(key, { ...shownBy.get(key), ...shown })
  latestResident = shownBy.get(key)?.certNum ?? ''
}

/** Whose record was open last; it is told once, to the list that the doctor comes back to. */
export function takeLatestResident(): string {
  const certNum = latestResident
  latestResident = ''
  return certNum
}

export function setShownResident(
  { key }: Pick<OpenPage, 'key'>,
  { certNumId, type }: { certNumId: string; type?: 'edit' | 'create' },
): void {
  say(key, { certNum: certNumId, type })
}

/** On behalf of a page that has just been opened and hasn't read its record yet. What it said itself holds. */
export function announceOpenRecord({ key }: OpenPage, shown: Pick<Shown, 'certNum' | 'moduleId'>): void {
  const open = new Set(platform.navigation.pages().map((page) => page.key))
  for (const known of shownBy.keys()) if (!open.has(known)) shownBy.delete(known)
  say(key, { ...shown, ...shownBy.get(key) })
}

/** The record on top. Pages that the doctor only looks into, like the settings, don't close what is below them. */
export function getOpenRecord(): OpenRecord | undefined {
  const page = platform.navigation.pages().findLast(({ route }) => !findPage(route)?.keepsMenu)
  const shown = page && shownBy.get(page.key)
  if (!shown) return undefined
  return {
    page,
    certNum: shown.certNum ?? '',
    detailTitle: getDetailTitle(page.route, { type: shown.type ?? String(page.query.type ?? '') }),
    moduleId: findPage(page.route)?.module ?? shown.moduleId ?? MODULE_IDS.followUps,
  }
}

/** For the browser's tab; a page may also be opened with a title of its own. */
export function pageTitle(): string {
  const top = platform.navigation.pages().at(-1)
  if (!top) return ''
  const record = getOpenRecord()
  const detailTitle = record?.page.key === top.key && record.detailTitle
  return detailTitle || findPage(top.route)?.title || String(top.query.title ?? '')
}

/** Goes back to a page that is still open. False when it isn't on top then, because the doctor stays above it. */
export async function returnToPage({ key }: OpenPage): Promise<boolean> {
  const { navigation } = platform
  const pages = navigation.pages()
  const above = pages.length - 1 - pages.findIndex((page) => page.key === key)
  if (above > 0 && above < pages.length) await navigation.back(above)
  return isTopPage({ key })
}

/** The page of this address that is open for this resident. */
export const findOpenPage = (route: string, certNum: string): OpenPage | undefined =>
  platform.navigation
    .pages()
    .findLast((page) => page.route === route && isSameIdNumber(shownBy.get(page.key)?.certNum, certNum))
