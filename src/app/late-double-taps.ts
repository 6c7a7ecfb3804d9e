import { DOUBLE_TAP_MS, lastContentChange } from '@/widgets/content-change'

const SAME_PLACE_RADIUS_PX = 24

const getTapLayer = ({ target }: Event) =>
  target instanceof Element ? target.closest('main, [role="dialog"], [role="menu"], [role="listbox"]') : null
const isPageLayer = (layer: Element | null) => layer?.localName === 'main'
/** The header is at the same place on every page, so a tap on it is always meant for it. */
const isInHeader = ({ target }: Event) => target instanceof Element && !!target.closest('main > header')

/**
 * Ignores taps that were meant for former content. The second half of a double tap could otherwise hit a question, popup
 * or page that has just appeared under the finger, and delete something unasked. A slow phone may also report a tap a
 * second late, when new content has been drawn.
 */
export function ignoreTapsForFormerContent(): void {
  let lastTap = { layer: null as Element | null, x: 0, y: 0, time: Number.NEGATIVE_INFINITY }
  /** The layer that received the first of several quick taps, or undefined if that tap was ignored. */
  let firstTapLayer: Element | null | undefined

  /** Returns the time until which a tap at the same place counts as meant for the former content. */
  function getGracePeriodEnd(layer: Element | null): number {
    const gracePeriodEnd = lastContentChange.drawnAt + lastContentChange.gracePeriodMs
    const hasPopupClosed =
      isPageLayer(layer) && !isPageLayer(lastTap.layer) && lastContentChange.drawnAt > lastTap.time
    return hasPopupClosed ? gracePeriodEnd : Math.max(gracePeriodEnd, lastTap.time + DOUBLE_TAP_MS)
  }

  function isMeantForFormerContent(event: MouseEvent, layer: Element | null): boolean {
    const { clientX: x, clientY: y, timeStamp: time, detail: tapCount } = event
    if (time < lastContentChange.drawnAt && !isInHeader(event)) return true
    if (layer === lastTap.layer) return false
    const isSamePlace = Math.hypot(x - lastTap.x, y - lastTap.y) < SAME_PLACE_RADIUS_PX
    return isSamePlace && (time < getGracePeriodEnd(layer) || (tapCount > 2 && layer !== firstTapLayer))
  }

  const cancelEvent = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }
  document.addEventListener(
    'click',
    (event) => {
      // Never ignores clicks by the keyboard or by the application itself. They have no position.
      if (!event.isTrusted || !event.detail) return
      const layer = getTapLayer(event)
      const shouldIgnore = isMeantForFormerContent(event, layer)
      if (event.detail === 1) firstTapLayer = shouldIgnore ? undefined : layer
      if (shouldIgnore) cancelEvent(event)
      else lastTap = { layer, x: event.clientX, y: event.clientY, time: event.timeStamp }
    },
    { capture: true },
  )
  document.addEventListener(
    'dblclick',
    (event) => {
      if (getTapLayer(event) !== firstTapLayer) cancelEvent(event)
    },
    { capture: true },
  )
}
