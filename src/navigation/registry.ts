/**
 * Every page of the application, one entry each. The table itself stands in `src/app/pages.ts` and is put in
 * here at start-up, so that services can ask about a page without depending on it.
 */
import type { PageLoader } from '@/platform'
import { normalizePagePath } from '@/platform/address'

export const HOME_PAGE = '/pages/index/index'
export const LOGIN_PAGE = '/pages/login/login'
export const SETTINGS_PAGE = '/pages/system/set/index'
/** Shows an outside web page. */
export const WEB_VIEW_PAGE = '/pages/system/webview/index'
/** For whoever tries a spirometer; opened from the tools in the header. */
export const SPIROMETER_TEST_PAGE = '/pages/demo/fang/copdBleTest'
/** Where a hunt for leaks begins. */
export const BLANK_PAGE = '/pages/demo/debug/blank-leak-probe'
/** Says that a page is missing. */
export const NOT_FOUND_PAGE = '/pages/error/404'

export interface PageEntry {
  /** With a leading slash. */
  path: string
  title: string
  load: PageLoader
  /** Going back from here leaves the application. */
  entry?: true
  /** Pages have the header at their top unless this is false. */
  header?: false
  /** Looked into above another page, whose menu stays. */
  keepsMenu?: true
  /** The menu module that a resident's record page belongs to. */
  module?: string
  /** What the header calls the page when it shows one resident's record. */
  detailTitle?: string
  /** The page can save itself when the doctor moves on to another of the resident's records. */
  savesOnSwitch?: true
}

const pages = new Map<string, PageEntry>()

export function registerPages(entries: readonly PageEntry[]): void {
  for (const entry of entries) pages.set(entry.path, entry)
}

/** Takes an address with or without a leading slash, with or without a query. */
export function findPage(address: string): PageEntry | undefined {
  return pages.get(`/${normalizePagePath(address)}`)
}
