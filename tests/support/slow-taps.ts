/** Slows tests down to a doctor's pace, because the application ignores taps that come too soon after new content. */
import type { Locator, Page } from '@playwright/test'

const PAUSE_MS = 500
const SAME_PLACE_PX = 30
const TAP_METHODS = ['tap', 'click'] as const

const patchedPrototypes = new WeakSet<object>()
let lastTap = { layer: '', x: 0, y: 0, time: 0 }

async function getTapTarget(locator: Locator) {
  // Also waits until a popup has stopped sliding in. Throws an error if the page replaces the element meanwhile.
  await locator.scrollIntoViewIfNeeded().catch(() => {})
  return locator.evaluate((element) => {
    const { x, y, width, height } = element.getBoundingClientRect()
    const layer = element.closest('main, [role="dialog"], [role="menu"], [role="listbox"]')?.role ?? 'main'
    return { layer, x: x + width / 2, y: y + height / 2 }
  })
}

/**
 * Adds a pause before taps that the application could ignore: those at the place of the last tap, on another layer than
 * the last tap, and in dialogs. At the place of the last tap, the pause begins when the new element has appeared.
 * Elsewhere, it begins with the last tap.
 */
export function slowDownTaps(page: Page): void {
  const locatorPrototype: Locator = Object.getPrototypeOf(page.locator('main'))
  if (patchedPrototypes.has(locatorPrototype)) return
  patchedPrototypes.add(locatorPrototype)
  for (const method of TAP_METHODS) {
    const originalMethod = locatorPrototype[method]
    locatorPrototype[method] = async function (this: Locator, options) {
      if (options?.trial) return originalMethod.call(this, options)
      const target = await getTapTarget(this)
      const isSamePlace = Math.hypot(target.x - lastTap.x, target.y - lastTap.y) < SAME_PLACE_PX
      const waitMs = (isSamePlace ? Date.now() : lastTap.time) + PAUSE_MS - Date.now()
      if (waitMs > 0 && (isSamePlace || target.layer !== lastTap.layer || target.layer === 'dialog'))
        await new Promise((resolve) => setTimeout(resolve, waitMs))
      await originalMethod.call(this, options)
      lastTap = { ...target, time: Date.now() }
    }
  }
}
