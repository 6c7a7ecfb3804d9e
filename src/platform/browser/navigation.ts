/**
 * The stack of open pages. Pages below the top one stay alive; `src/app/App.vue` draws them.
 *
 * The browser's back button is the device's back key: some history entries lie above the application's own, so
 * that going back reaches us first. Only a tap puts back those that are used up: the key passes over all entries of a page
 * that adds one while nobody has touched it.
 */
import { type Component, markRaw, nextTick, shallowRef } from 'vue'
import { parseAddress } from '../address'
import { type NavigationService, type OpenPage, type PageHooks, type PageLoader, platform } from '../index'
import { closeTopLayer } from './layers'

export interface StackedPage extends OpenPage {
  component: Component
  hooks: PageHooks[]
}

export interface PageSource {
  find(path: string): { load: PageLoader; entry?: boolean } | undefined
  /** Where back leads from a page that is alone on the stack and no entry page. */
  home: string
}

export const pageStack = shallowRef<StackedPage[]>([])

let source: PageSource = { find: () => undefined, home: '' }
let nextKey = 1
/** Moves run one after the other, so that a page that loads slowly can't overtake the next one. */
let lastMove: Promise<unknown> = Promise.resolve()

export function setPageSource(pages: PageSource): void {
  source = pages
}

const topPage = () => pageStack.value.at(-1)

function runHooks(page: StackedPage | undefined, hook: 'show' | 'hide' | 'unload'): void {
  for (const hooks of [...(page?.hooks ?? [])]) {
    try {
      hooks[hook]?.()
    } catch (error) {
      console.error(`页面 ${page?.route} 的 ${hook} 出错`, error)
    }
  }
}

/** True when the page wants to stay or has moved on by itself. */
function backPressHandled(from: 'backbutton' | 'navigateBack'): boolean {
  return (topPage()?.hooks ?? []).some((hooks) => hooks.backPress?.(from) === true)
}

function move(work: () => Promise<void>): Promise<void> {
  const done = lastMove.then(work)
  lastMove = done.catch(() => {})
  return done
}

async function put(address: string, params: OpenPage['query'] | undefined, keep: (count: number) => number) {
  const { path, query } = parseAddress(address)
  const found = source.find(path)
  if (!found) throw new Error(`page "${path}" is not found`)
  const { default: component } = await found.load()
  const page: StackedPage = {
    key: nextKey++,
    route: path.replace(/^\//, ''),
    query: { ...query, ...params },
    component: markRaw(component),
    hooks: [],
  }
  const kept = pageStack.value.slice(0, keep(pageStack.value.length))
  const leaving = pageStack.value.slice(kept.length).reverse()
  if (leaving.length) for (const left of leaving) runHooks(left, 'unload')
  else runHooks(topPage(), 'hide')
  pageStack.value = [...kept, page]
  await nextTick()
  runHooks(page, 'show')
}

async function takeBack(delta: number) {
  if (pageStack.value.length < 2) {
    if (!source.find(`/${topPage()?.route}`)?.entry) await put(source.home, undefined, () => 0)
    return
  }
  const kept = pageStack.value.slice(0, Math.max(1, pageStack.value.length - delta))
  for (const left of pageStack.value.slice(kept.length).reverse()) runHooks(left, 'unload')
  pageStack.value = kept
  await nextTick()
  runHooks(topPage(), 'show')
}

let opening: { address: string; params: OpenPage['query'] | undefined; done: Promise<void> } | undefined

/** A second tap while the page loads must not put two copies of one record on the stack. */
function openOnce(address: string, params?: OpenPage['query']): Promise<void> {
  if (opening?.address === address && JSON.stringify(opening.params) === JSON.stringify(params)) {
    return opening.done
  }
  const done = move(() => put(address, params, (count) => count)).finally(() => {
    if (opening?.done === done) opening = undefined
  })
  opening = { address, params, done }
  return done
}

/** More often than this nobody presses the key without a tap in between. */
const GUARDS = 10

/** How many entries of ours lie between the present one and the application's own. */
const guardsBelow = () => Number(history.state?.guards ?? 0)

/** The same, as far as we have heard. */
let guards = 0

function guardHistory(tap: Event): void {
  // What the application itself clicks is no touch.
  if (!tap.isTrusted) return
  while (guards < GUARDS) history.pushState({ guards: ++guards }, '')
}

function hearMove(): void {
  const before = guards
  // A link that names a page of ours is no back key. It adds an entry.
  if (location.hash) history.replaceState({ guards: before + 1 }, '')
  guards = guardsBelow()
  // Nor is the forward button.
  if (guards < before) pressBack()
}

function pressBack(): void {
  const leaves = pageStack.value.length < 2 && source.find(`/${topPage()?.route}`)?.entry
  if (closeTopLayer() || backPressHandled('backbutton')) return
  if (leaves) history.go(-Math.max(guards, 1))
  else void platform.navigation.back()
}

export function createNavigation(): NavigationService {
  // The entries outlive a reload.
  guards = guardsBelow()
  addEventListener('popstate', hearMove)
  addEventListener('click', guardHistory, { capture: true })
  return {
    open: openOnce,
    replace: (address, params) => move(() => put(address, params, (count) => count - 1)),
    relaunch: (address, params) => move(() => put(address, params, () => 0)),
    back: (delta = 1) =>
      move(async () => {
        if (!backPressHandled('navigateBack')) await takeBack(delta)
      }),
    pages: () => pageStack.value.map(({ key, route, query }) => ({ key, route, query })),
  }
}
