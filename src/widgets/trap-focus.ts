import { createFocusTrap, type FocusTrap } from 'focus-trap'
import type { ObjectDirective } from 'vue'
import { DOUBLE_TAP_MS, markContentChanged } from './content-change'
import { restoreFocus } from './keyboard'

const activeTraps = new WeakMap<HTMLElement, FocusTrap>()

function updateTrap(element: HTMLElement, isShown: boolean): void {
  if (isShown === activeTraps.has(element)) return
  if (!isShown) {
    markContentChanged()
    activeTraps.get(element)?.deactivate()
    activeTraps.delete(element)
    return
  }
  markContentChanged(DOUBLE_TAP_MS)
  element.tabIndex = -1
  const trap = createFocusTrap(element, {
    // Not the first input, because it would open the on-screen keyboard. Called with a delay: the doctor may have tapped
    // an input meanwhile, which then keeps the focus.
    initialFocus: () => !element.contains(document.activeElement) && element,
    fallbackFocus: element,
    // Esc and the back key close the top layer: see `closeTopLayer`.
    escapeDeactivates: false,
    allowOutsideClick: true,
    preventScroll: true,
    // After Enter has taken the focus from an input, Tab continues from there in the browser. The trap would start at
    // the top.
    isKeyForward: ({ key, shiftKey }) =>
      key === 'Tab' && !shiftKey && document.activeElement !== document.body,
    onPostDeactivate: restoreFocus,
  })
  activeTraps.set(element, trap)
  trap.activate()
}

/** `v-trap-focus="isOpen"` keeps the Tab key within a popup, and restores the focus when the popup closes. */
export const vTrapFocus: ObjectDirective<HTMLElement, boolean> = {
  mounted: (element, { value }) => updateTrap(element, value),
  updated: (element, { value }) => updateTrap(element, value),
  beforeUnmount: (element) => updateTrap(element, false),
}
