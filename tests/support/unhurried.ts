/** Tests tap sooner than anybody reads. What opens or closes beneath a finger would take that for half a double tap. */
import type { Locator, Page } from '@playwright/test'

const READING_MS = 500
const SAME_PLACE_PX = 30
const ACTIONS = ['tap', 'click'] as const

const patched = new WeakSet<object>()
let last = { layer: '', x: 0, y: 0, time: 0 }

const placeOf = (locator: Locator) =>
  locator.evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    const layer = element.closest('main, [role="dialog"], [role="menu"], [role="listbox"]')?.role ?? 'main'
    return { layer, x: x + width / 2, y: y + height / 2 }
  })

/**
 * Has taps wait a little where the one before was on the page and this one is in a dialog, or the other way round. At the
 * same place the time begins only when there is something to tap.
 */
export function slowDownTaps(page: Page): void {
  const locators: Locator = Object.getPrototypeOf(page.locator('main'))
  if (patched.has(locators)) return
  patched.add(locators)
  for (const action of ACTIONS) {
    const act = locators[action]
    locators[action] = async function (this: Locator, options) {
      if (options?.trial) return act.call(this, options)
      const place = await placeOf(this)
      const isSamePlace = Math.hypot(place.x - last.x, place.y - last.y) < SAME_PLACE_PX
      const wait = (isSamePlace ? Date.now() : last.time) + READING_MS - Date.now()
      if (wait > 0 && (isSamePlace || place.layer !== last.layer || place.layer === 'dialog'))
        await new Promise((resolve) => setTimeout(resolve, wait))
      await act.call(this, options)
      last = { ...place, time: Date.now() }
    }
  }
}
