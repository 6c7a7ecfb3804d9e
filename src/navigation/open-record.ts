/**
 * Stores which resident's record each open page shows. Pages report it when they open a record or switch to another one.
 * The header, its menus and the titles depend on it.
 */
import { shallowReactive } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { type OpenPage, platform } from '@/platform'
import { MODULE_IDS } from '@/store/menu'
import { getDetailTitle } from './detail-title'
import { isTopPage } from './page'
import { findPage } from './registry'

interface ShownRecord {
  certNum?: string
  /** What the doctor does with the record: "edit" or "create". By default, the `type` with which the page was opened. */
  type?: string
  /** The module from which the doctor came. Used only for pages that don't belong to a module. */
  moduleId?: string
}

export interface OpenRecord {
  page: OpenPage
  /** Empty while the record has no resident. */
  certNum: string
  detailTitle: string
  /** The module whose menu the header shows. */
  moduleId: string
}

/** By page key, because the same page may be open for two residents. */
const shownRecordByPage = shallowReactive(new Map<OpenPage['key'], ShownRecord>())

let lastShownIdNumber = ''

function updateShownRecord(key: OpenPage['key'], changes: ShownRecord): void {
  shownRecordByPage.set(key, { ...shownRecordByPage.get(key), ...changes })
  lastShownIdNumber = shownRecordByPage.get(key)?.certNum ?? ''
}

/** Returns the ID number of the last shown resident, but only once, for the list to which the doctor returns. */
export function consumeLastShownIdNumber(): string {
  const certNum = lastShownIdNumber
  lastShownIdNumber = ''
  return certNum
}

export function setShownResident(
  { key }: Pick<OpenPage, 'key'>,
  { certNumId, type }: { certNumId: string; type?: 'edit' | 'create' },
): void {
  updateShownRecord(key, { certNum: certNumId, type })
}

/**
 * Reports the record of a page that was just opened and hasn't loaded it yet. Anything that the page has reported itself
 * takes precedence.
 */
export function setInitialShownRecord(
  { key }: OpenPage,
  shownRecord: Pick<ShownRecord, 'certNum' | 'moduleId'>,
): void {
  const openPageKeys = new Set(platform.navigation.pages().map((page) => page.key))
  for (const pageKey of shownRecordByPage.keys())
    if (!openPageKeys.has(pageKey)) shownRecordByPage.delete(pageKey)
  updateShownRecord(key, { ...shownRecord, ...shownRecordByPage.get(key) })
}

/** Returns the topmost open record. Ignores pages that are opened above it and keep its menu, such as the settings. */
export function getOpenRecord(): OpenRecord | undefined {
  const page = platform.navigation.pages().findLast(({ route }) => !findPage(route)?.keepsMenu)
  const shownRecord = page && shownRecordByPage.get(page.key)
  if (!shownRecord) return undefined
  return {
    page,
    certNum: shownRecord.certNum ?? '',
    detailTitle: getDetailTitle(page.route, { type: shownRecord.type ?? String(page.query.type ?? '') }),
    moduleId: findPage(page.route)?.module ?? shownRecord.moduleId ?? MODULE_IDS.followUps,
  }
}

/** Returns the title for the browser's tab. Pages can also be opened with a `title` of their own. */
export function getPageTitle(): string {
  const topPage = platform.navigation.pages().at(-1)
  if (!topPage) return ''
  const openRecord = getOpenRecord()
  const detailTitle = openRecord?.page.key === topPage.key && openRecord.detailTitle
  return detailTitle || findPage(topPage.route)?.title || String(topPage.query.title ?? '')
}

/** Goes back to a page that is still open. Returns false if the doctor decides to stay on a page above it. */
export async function returnToPage({ key }: OpenPage): Promise<boolean> {
  const { navigation } = platform
  const pages = navigation.pages()
  const pageCountAbove = pages.length - 1 - pages.findIndex((page) => page.key === key)
  if (pageCountAbove > 0 && pageCountAbove < pages.length) await navigation.back(pageCountAbove)
  return isTopPage({ key })
}

/** Returns the topmost page that has this route and shows this resident. */
export const findOpenPage = (route: string, certNum: string): OpenPage | undefined =>
  platform.navigation
    .pages()
    .findLast(
      (page) => page.route === route && isSameIdNumber(shownRecordByPage.get(page.key)?.certNum, certNum),
    )
