/**
 * The stack of open pages. Pages below the top one stay alive, and `src/app/App.vue` renders them.
 *
 * The device's back key is the browser's back button. To catch it, guard entries lie in the browser's history above the
 * application's own entry, and each press uses up one. Only a tap adds new ones, because the browser skips all entries
 * that a page adds without a tap.
 */
import { type Component, markRaw, nextTick, shallowRef } from 'vue'
import { parseAddress } from '../address'
import { type NavigationService, type OpenPage, type PageHooks, type PageLoader, platform } from '../index'
import { closeTopLayer } from '../layers'

export interface StackedPage extends OpenPage {
  component: Component
  hooks: PageHooks[]
}

export interface PageSource {
  find(path: string): { load: PageLoader; entry?: boolean } | undefined
  /** Opened when the doctor goes back from the only open page, unless that is an entry page. */
  home: string
}

export const pageStack = shallowRef<StackedPage[]>([])

let pageSource: PageSource = { find: () => undefined, home: '' }
let nextPageKey = 1
/** Page changes run one after the other, so that a page that loads slowly can't overtake the next one. */
let lastPageChange: Promise<unknown> = Promise.resolve()

export function setPageSource(pages: PageSource): void {
  pageSource = pages
}

const getTopPage = () => pageStack.value.at(-1)

function runHooks(page: StackedPage | undefined, hook: 'show' | 'hide' | 'unload'): void {
  for (const hooks of [...(page?.hooks ?? [])]) {
    try {
      hooks[hook]?.()
    } catch (error) {
      console.error(`页面 ${page?.route} 的 ${hook} 出错`, error)
    }
  }
}

/** Returns true if the page stays open or has opened another one itself. */
function handleBackInPage(from: 'backbutton' | 'navigateBack'): boolean {
  return (getTopPage()?.hooks ?? []).some((hooks) => hooks.backPress?.(from) === true)
}

function enqueuePageChange(changePages: () => Promise<void>): Promise<void> {
  const pageChange = lastPageChange.then(changePages)
  lastPageChange = pageChange.catch(() => {})
  return pageChange
}

/** `getKeptPageCount` gets the number of open pages, and returns how many of them stay open below the new one. */
async function openPage(
  address: string,
  params: OpenPage['query'] | undefined,
  getKeptPageCount: (count: number) => number,
) {
  const { path, query } = parseAddress(address)
  const pageEntry = pageSource.find(path)
  if (!pageEntry) throw new Error(`page "${path}" is not found`)
  const { default: component } = await pageEntry.load()
  const page: StackedPage = {
    key: nextPageKey++,
    route: path.replace(/^\//, ''),
    query: { ...query, ...params },
    component: markRaw(component),
    hooks: [],
  }
  const keptPages = pageStack.value.slice(0, getKeptPageCount(pageStack.value.length))
  const closedPages = pageStack.value.slice(keptPages.length).reverse()
  if (closedPages.length) for (const closedPage of closedPages) runHooks(closedPage, 'unload')
  else runHooks(getTopPage(), 'hide')
  pageStack.value = [...keptPages, page]
  await nextTick()
  runHooks(page, 'show')
}

async function closeTopPages(count: number) {
  if (pageStack.value.length < 2) {
    if (!pageSource.find(`/${getTopPage()?.route}`)?.entry)
      await openPage(pageSource.home, undefined, () => 0)
    return
  }
  const keptPages = pageStack.value.slice(0, Math.max(1, pageStack.value.length - count))
  for (const closedPage of pageStack.value.slice(keptPages.length).reverse()) runHooks(closedPage, 'unload')
  pageStack.value = keptPages
  await nextTick()
  runHooks(getTopPage(), 'show')
}

let pageBeingOpened:
  | { address: string; params: OpenPage['query'] | undefined; done: Promise<void> }
  | undefined

/** Ignores a second tap while the page loads, which would open the same record twice. */
function openPageUnlessLoading(address: string, params?: OpenPage['query']): Promise<void> {
  if (
    pageBeingOpened?.address === address &&
    JSON.stringify(pageBeingOpened.params) === JSON.stringify(params)
  ) {
    return pageBeingOpened.done
  }
  const whenOpened = enqueuePageChange(() => openPage(address, params, (count) => count)).finally(() => {
    if (pageBeingOpened?.done === whenOpened) pageBeingOpened = undefined
  })
  pageBeingOpened = { address, params, done: whenOpened }
  return whenOpened
}

/** One for each press of the back key. More presses without a tap in between are unlikely. */
const MAX_BACK_KEY_GUARDS = 10

/** Returns the number of guard entries between the application's own history entry and the current one. */
const readBackKeyGuardCount = () => Number(history.state?.guards ?? 0)

/** The last known number of guard entries, to tell the back button from the forward button. */
let backKeyGuardCount = 0

/** Adds guard entries to the history, so that the next presses of the back key can be caught. */
function addBackKeyGuards(click: Event): void {
  // Clicks by scripts don't count as taps for the browser.
  if (!click.isTrusted) return
  while (backKeyGuardCount < MAX_BACK_KEY_GUARDS) history.pushState({ guards: ++backKeyGuardCount }, '')
}

function onPopState(): void {
  const guardCountBefore = backKeyGuardCount
  // A click on a link to a page also fires this event. The history entry that it adds becomes a guard entry.
  if (location.hash) history.replaceState({ guards: guardCountBefore + 1 }, '')
  backKeyGuardCount = readBackKeyGuardCount()
  // The number decreases only when the doctor goes back.
  if (backKeyGuardCount < guardCountBefore) handleBackKey()
}

function handleBackKey(): void {
  const wouldLeaveApplication =
    pageStack.value.length < 2 && pageSource.find(`/${getTopPage()?.route}`)?.entry
  if (closeTopLayer() || handleBackInPage('backbutton')) return
  if (wouldLeaveApplication) history.go(-Math.max(backKeyGuardCount, 1))
  else void platform.navigation.back()
}

export function createNavigation(): NavigationService {
  // History entries survive a reload.
  backKeyGuardCount = readBackKeyGuardCount()
  addEventListener('popstate', onPopState)
  addEventListener('click', addBackKeyGuards, { capture: true })
  return {
    open: openPageUnlessLoading,
    replace: (address, params) => enqueuePageChange(() => openPage(address, params, (count) => count - 1)),
    relaunch: (address, params) => enqueuePageChange(() => openPage(address, params, () => 0)),
    back: (delta = 1) =>
      enqueuePageChange(async () => {
        if (!handleBackInPage('navigateBack')) await closeTopPages(delta)
      }),
    pages: () => pageStack.value.map(({ key, route, query }) => ({ key, route, query })),
  }
}
