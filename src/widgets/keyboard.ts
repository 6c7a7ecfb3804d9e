/**
 * Keyboard support that the browser lacks: Esc closes popups, checkboxes of the component library react to keys, and the
 * focus never gets lost.
 */
import { dialogQueue, loadingMasks } from '@/platform/feedback'
import { closeTopLayer } from '@/platform/layers'

/** Enough to find an element that still exists after a popup with many inputs was closed. */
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
 * exists, or to the start of a new page. Does nothing after a tap, because focusing an input could open the on-screen
 * keyboard.
 */
export function restoreFocus(): void {
  if (!isUsingKeyboard || document.activeElement !== document.body) return
  const topPage = [...document.querySelectorAll<HTMLElement>('.page')].findLast(canTakeFocus)
  const elementToFocus = focusHistory.findLast(canTakeFocus) ?? topPage
  if (elementToFocus === topPage) topPage?.setAttribute('tabindex', '-1')
  elementToFocus?.focus()
}

function onKeyDown(event: KeyboardEvent): void {
  isUsingKeyboard = true
  if (event.defaultPrevented) return
  if (event.key === 'Escape' && closeTopLayer()) event.preventDefault()
  // Checkboxes, switches and calendar days that are a `div` don't react to keys by themselves.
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
 * Keeps keys from the application while an input method uses them to compose a word. Enter on a phone's keyboard passes,
 * because it means "next" even while a word is underlined.
 * Also blocks keys while a loading mask covers the page, because they would press the same button again.
 */
function blockUnintendedKey(event: KeyboardEvent): void {
  if (event.isComposing && (event.key !== 'Enter' || event.keyCode === INPUT_METHOD_KEY_CODE))
    event.stopPropagation()
  if (!loadingMasks.length || dialogQueue.length || !['Enter', ' ', 'Tab'].includes(event.key)) return
  event.preventDefault()
  event.stopPropagation()
}

/** The input that had the focus when the doctor switched to another application. */
let inputBeforeAppSwitch: EventTarget | null = null

/**
 * Hides the focus events of switching to another application and back. The doctor hasn't left the input, and continues
 * at the same letter.
 */
function stopAppSwitchFocusEvents(event: FocusEvent): void {
  const { type, target } = event
  if (type === 'blur' || type === 'focusout')
    inputBeforeAppSwitch = target === document.activeElement ? target : null
  if (target === inputBeforeAppSwitch) event.stopPropagation()
}

export function installKeyboardHandling(): void {
  for (const type of ['blur', 'focusout', 'focus', 'focusin'] as const)
    document.addEventListener(type, stopAppSwitchFocusEvents, { capture: true })
  document.addEventListener('keydown', blockUnintendedKey, { capture: true })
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
