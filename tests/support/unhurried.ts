/** Tests tap sooner than anybody reads. What opens or closes beneath a finger would take that for half a double tap. */
import type { Locator, Page } from '@playwright/test'

const READING_MS = 500
const ACTIONS = ['tap', 'click'] as const

const patched = new WeakSet<object>()
let last = { layer: '', time: 0 }

const layerOf = (locator: Locator) =>
  locator.evaluate(
    (element) => element.closest('main, [role="dialog"], [role="menu"], [role="listbox"]')?.role ?? 'main',
  )

/** Has taps wait a little where the one before was on the page and this one is in a dialog, or the other way round. */
export function tapUnhurried(page: Page): void {
  const locators: Locator = Object.getPrototypeOf(page.locator('main'))
  if (patched.has(locators)) return
  patched.add(locators)
  for (const action of ACTIONS) {
    const act = locators[action]
    locators[action] = async function (this: Locator, options) {
      if (options?.trial) return act.call(this, options)
      const layer = await layerOf(this)
      const wait = last.time + READING_MS - Date.now()
      if (wait > 0 && (layer !== last.layer || layer === 'dialog'))
        await new Promise((resolve) => setTimeout(resolve, wait))
      await act.call(this, options)
      last = { layer, time: Date.now() }
    }
  }
}
