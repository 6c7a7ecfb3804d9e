import { contentChange, DOUBLE_TAP_MS } from '@/widgets/drawn'

const SAME_PLACE_PX = 24

const layerOf = ({ target }: Event) =>
  target instanceof Element ? target.closest('main, [role="dialog"], [role="menu"], [role="listbox"]') : null
const isPage = (layer: Element | null) => layer?.localName === 'main'
/** It stands at the same place on each page. */
const isInHeader = ({ target }: Event) => target instanceof Element && !!target.closest('main > header')

/**
 * Whoever taps twice means what stood there at the first tap. A question, popup or page that has come under the finger
 * since then doesn't take the second half: it would delete without having asked, or close what has just opened. Nor does
 * anything take a tap that was made before it was drawn, of which a slow phone tells a second later.
 */
export function ignoreLateDoubleTaps(): void {
  let last = { layer: null as Element | null, x: 0, y: 0, time: Number.NEGATIVE_INFINITY }
  /** What took the first of several taps that the browser counts together. */
  let first: Element | null | undefined

  /** Until when a tap at the same place means what stood there before. */
  function endOfRest(layer: Element | null): number {
    const end = contentChange.drawnAt + contentChange.restMs
    const isUncovered = isPage(layer) && !isPage(last.layer) && contentChange.drawnAt > last.time
    return isUncovered ? end : Math.max(end, last.time + DOUBLE_TAP_MS)
  }

  function isLate(event: MouseEvent, layer: Element | null): boolean {
    const { clientX: x, clientY: y, timeStamp: time, detail: count } = event
    if (time < contentChange.drawnAt && !isInHeader(event)) return true
    if (layer === last.layer) return false
    const isSamePlace = Math.hypot(x - last.x, y - last.y) < SAME_PLACE_PX
    return isSamePlace && (time < endOfRest(layer) || (count > 2 && layer !== first))
  }

  const refuse = (event: Event) => {
    event.preventDefault()
    event.stopPropagation()
  }
  document.addEventListener(
    'click',
    (event) => {
      // What the keyboard or the application itself clicks has no place.
      if (!event.isTrusted || !event.detail) return
      const layer = layerOf(event)
      const late = isLate(event, layer)
      if (event.detail === 1) first = late ? undefined : layer
      if (late) refuse(event)
      else last = { layer, x: event.clientX, y: event.clientY, time: event.timeStamp }
    },
    { capture: true },
  )
  document.addEventListener(
    'dblclick',
    (event) => {
      if (layerOf(event) !== first) refuse(event)
    },
    { capture: true },
  )
}
