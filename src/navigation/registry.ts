/**
 * The registry of all pages. `src/app/pages.ts` fills it at the start, so that services can look up pages without
 * importing them.
 */
import type { PageLoader } from '@/platform'
import { normalizePagePath } from '@/platform/address'

export const HOME_PAGE = '/pages/index/index'
export const LOGIN_PAGE = '/pages/login/login'
export const SETTINGS_PAGE = '/pages/system/set/index'
/** Shows an external web page. */
export const WEB_VIEW_PAGE = '/pages/system/webview/index'
/** Tests a spirometer. Opened from the debug tools in the header. */
export const SPIROMETER_TEST_PAGE = '/pages/demo/fang/copdBleTest'
/** An empty first page, for tracking down memory leaks. */
export const BLANK_PAGE = '/pages/demo/debug/blank-leak-probe'
export const NOT_FOUND_PAGE = '/pages/error/404'

export interface PageEntry {
  /** With a leading slash. */
  path: string
  title: string
  load: PageLoader
  /** Going back from here leaves the application. */
  entry?: true
  /** False hides the header. */
  header?: false
  /** Opened above another page, whose menu stays visible. */
  keepsMenu?: true
  /** The menu module to which a page with a resident's record belongs. */
  module?: string
  /** The header's title for a page that shows a resident's record. */
  detailTitle?: string
  /** The page can save itself when the doctor switches to another record of the resident. */
  savesOnSwitch?: true
}

const pageByPath = new Map<string, PageEntry>()

export function registerPages(entries: readonly PageEntry[]): void {
  for (const entry of entries) pageByPath.set(entry.path, entry)
}

/** Accepts addresses with or without a leading slash and a query. */
export function findPage(address: string): PageEntry | undefined {
  return pageByPath.get(`/${normalizePagePath(address)}`)
}
