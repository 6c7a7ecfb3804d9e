/** What working by keyboard takes beside the browser's own: Esc, ticks, and a focus that never gets lost. */
import { dialogs, loadingMasks } from '@/platform/browser/feedback'
import { closeTopLayer } from '@/platform/browser/layers'

/** Enough to find one that is still there after a long popup. */
const MOST_VISITED = 50

/** The last one that had the focus comes last. */
let visited: HTMLElement[] = []
let isByKey = false

const canTakeFocus = (element: HTMLElement) =>
  element.isConnected &&
  element.checkVisibility({ visibilityProperty: true }) &&
  !element.matches(':disabled') &&
  !element.closest('[inert]')

/**
 * What had the focus may go: a deleted row, a closed popup, the page before. Whoever works by keyboard goes on at the
 * last place that is still there, or at the beginning of a new page. A finger needs no focus, which could call the
 * keyboard up.
 */
export function restoreFocus(): void {
  if (!isByKey || document.activeElement !== document.body) return
  const page = [...document.querySelectorAll<HTMLElement>('.page')].findLast(canTakeFocus)
  const place = visited.findLast(canTakeFocus) ?? page
  if (place === page) page?.setAttribute('tabindex', '-1')
  place?.focus()
}

function pressed(event: KeyboardEvent): void {
  isByKey = true
  if (event.defaultPrevented) return
  if (event.key === 'Escape' && closeTopLayer()) event.preventDefault()
  // Ticks and days that are no buttons to the browser hear a finger alone.
  const { key, target } = event
  const isDrawn = target instanceof HTMLDivElement && /checkbox|switch|gridcell/.test(target.role ?? '')
  if (isDrawn && (key === ' ' || key === 'Enter')) {
    event.preventDefault()
    target.click()
  }
}

/** Instead of the key itself, when an input method has taken it. */
const TAKEN = 229

/**
 * A key that chooses among an input method's words answers nothing else; the "next" key of a phone's keyboard means the
 * page also while a word is underlined. A waiting box covers what is below it for the finger; a key would still press it a
 * second time.
 */
function refuse(event: KeyboardEvent): void {
  if (event.isComposing && (event.key !== 'Enter' || event.keyCode === TAKEN)) event.stopPropagation()
  if (!loadingMasks.length || dialogs.length || !['Enter', ' ', 'Tab'].includes(event.key)) return
  event.preventDefault()
  event.stopPropagation()
}

/** What the doctor was writing in before they went to look at another application. */
let interrupted: EventTarget | null = null

/** It stays the active element meanwhile: nobody has left it, and who comes back goes on at the same letter. */
function ignoreAbsence(event: FocusEvent): void {
  const { type, target } = event
  if (type === 'blur' || type === 'focusout') interrupted = target === document.activeElement ? target : null
  if (target === interrupted) event.stopPropagation()
}

export function installKeyboardHandling(): void {
  for (const type of ['blur', 'focusout', 'focus', 'focusin'] as const)
    document.addEventListener(type, ignoreAbsence, { capture: true })
  document.addEventListener('keydown', refuse, { capture: true })
  document.addEventListener('keydown', pressed)
  document.addEventListener('pointerdown', () => {
    isByKey = false
  })
  document.addEventListener('focusin', ({ target }) => {
    const others = visited.filter((element) => element !== target && element.isConnected)
    visited = [...others, target as HTMLElement].slice(-MOST_VISITED)
  })
  document.addEventListener('focusout', ({ target, relatedTarget }) => {
    if (!relatedTarget) setTimeout(() => canTakeFocus(target as HTMLElement) || restoreFocus())
  })
}
