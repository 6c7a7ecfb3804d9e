import { createFocusTrap, type FocusTrap } from 'focus-trap'
import type { ObjectDirective } from 'vue'
import { DOUBLE_TAP_MS, markContentChanged } from './drawn'
import { restoreFocus } from './keyboard'

const traps = new WeakMap<HTMLElement, FocusTrap>()

function hold(element: HTMLElement, isShown: boolean): void {
  if (isShown === traps.has(element)) return
  if (!isShown) {
    markContentChanged()
    traps.get(element)?.deactivate()
    traps.delete(element)
    return
  }
  markContentChanged(DOUBLE_TAP_MS)
  element.tabIndex = -1
  const trap = createFocusTrap(element, {
    // Not the first box in it, which would call the keyboard up.
    initialFocus: element,
    fallbackFocus: element,
    // The back key and Esc close what lies on top, wherever it came from.
    escapeDeactivates: false,
    allowOutsideClick: true,
    preventScroll: true,
    // After a box was left by Enter the browser still knows the next one; the trap would begin at the top.
    isKeyForward: ({ key, shiftKey }) =>
      key === 'Tab' && !shiftKey && document.activeElement !== document.body,
    onPostDeactivate: restoreFocus,
  })
  traps.set(element, trap)
  trap.activate()
}

/** `v-trap-focus="shown"`: Tab stays in what lies above the page, and the focus returns when that closes. */
export const vTrapFocus: ObjectDirective<HTMLElement, boolean> = {
  mounted: (element, { value }) => hold(element, value),
  updated: (element, { value }) => hold(element, value),
  beforeUnmount: (element) => hold(element, false),
}
