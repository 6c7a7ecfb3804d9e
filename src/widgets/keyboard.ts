/**
 * Keyboard support that the browser lacks: Esc closes popups, checkboxes of the component library react to keys, and the
 * focus never gets lost.
 */
import { dialogs, loadingMasks } from '@/platform/browser/feedback'
import { closeTopLayer } from '@/platform/browser/layers'

/** Enough to find an element that still exists after a long popup was closed. */
const FOCUS_HISTORY_LIMIT = 50

/** Elements that had the focus, the latest last. */
let focusHistory: HTMLElement[] = []
let isUsingKeyboard = false

const canTakeFocus = (element: HTMLElement) =>
  element.isConnected &&
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(':disabled') &&
  !element.closest('[inert]')

/**
 * Moves the focus when its element disappears, such as a deleted row or a closed popup: to the latest element that still
 * exists, or to the start of a new page.
 * Touch needs no focus, which could open the on-screen keyboard.
 */
export function restoreFocus(): void {
  if (!isUsingKeyboard || document.activeElement !== document.body) return
  const page = [...document.querySelectorAll<HTMLElement>('.page')].findLast(canTakeFocus)
  const target = focusHistory.findLast(canTakeFocus) ?? page
  if (target === page) page?.setAttribute('tabindex', '-1')
  target?.focus()
}

function onKeyDown(event: KeyboardEvent): void {
  isUsingKeyboard = true
  if (event.defaultPrevented) return
  if (event.key === 'Escape' && closeTopLayer()) event.preventDefault()
  // Checkboxes, switches and calendar days that are a `div` only react to clicks by themselves.
  const { key, target } = event
  const isCustomControl =
    target instanceof HTMLDivElement && /checkbox|switch|gridcell/.test(target.role ?? '')
  if (isCustomControl && (key === ' ' || key === 'Enter')) {
    event.preventDefault()
    target.click()
  }
}

/** The browser reports this code for keys that an input method has handled. */
const INPUT_METHOD_KEY_CODE = 229

/**
 * Stops keys that belong to an input method. Enter on a phone's keyboard passes, because it means "next" even while a
 * word is underlined.
 * Stops keys below a loading mask, where they would press the same button again.
 */
function blockKey(event: KeyboardEvent): void {
  if (event.isComposing && (event.key !== 'Enter' || event.keyCode === INPUT_METHOD_KEY_CODE))
    event.stopPropagation()
  if (!loadingMasks.length || dialogs.length || !['Enter', ' ', 'Tab'].includes(event.key)) return
  event.preventDefault()
  event.stopPropagation()
}

/** The input that had the focus when the doctor switched to another application. */
let elementBeforeSwitch: EventTarget | null = null

/**
 * Hides the focus events of switching applications: the doctor hasn't left the input, and continues at the same letter.
 */
function ignoreAppSwitch(event: FocusEvent): void {
  const { type, target } = event
  if (type === 'blur' || type === 'focusout')
    elementBeforeSwitch = target === document.activeElement ? target : null
  if (target === elementBeforeSwitch) event.stopPropagation()
}

export function installKeyboardHandling(): void {
  for (const type of ['blur', 'focusout', 'focus', 'focusin'] as const)
    document.addEventListener(type, ignoreAppSwitch, { capture: true })
  document.addEventListener('keydown', blockKey, { capture: true })
  document.addEventListener('keydown', onKeyDown)
  document.addEventListener('pointerdown', () => {
    isUsingKeyboard = false
  })
  document.addEventListener('focusin', ({ target }) => {
    const otherElements = focusHistory.filter((element) => element !== target && element.isConnected)
    focusHistory = [...otherElements, target as HTMLElement].slice(-FOCUS_HISTORY_LIMIT)
  })
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!relatedTarget) setTimeout(() => canTakeFocus(target as HTMLElement) || restoreFocus())
  })
}
