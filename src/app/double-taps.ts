/** Longer than a double tap lasts, shorter than anybody reads. */
const DOUBLE_TAP_MS = 450
const SAME_PLACE_PX = 24

const layerOf = ({ target }: Event) =>
  target instanceof Element ? target.closest('main, [role="dialog"], [role="menu"], [role="listbox"]') : null

/**
 * Whoever taps twice means what stood there at the first tap. A question, popup or page that has come under the finger
 * since then doesn't take the second half: it would delete without having asked, or close what has just opened.
 */
export function ignoreLateHalves(): void {
  let last = { layer: null as Element | null, x: 0, y: 0, time: Number.NEGATIVE_INFINITY }
  document.addEventListener(
    'click',
    (event) => {
      // What the keyboard or the application itself clicks has no place.
      if (!event.isTrusted || !event.detail) return
      const { clientX: x, clientY: y, timeStamp: time } = event
      const layer = layerOf(event)
      const isSecond = time - last.time < DOUBLE_TAP_MS && Math.hypot(x - last.x, y - last.y) < SAME_PLACE_PX
      if (isSecond && layer !== last.layer) {
        event.preventDefault()
        event.stopPropagation()
      } else last = { layer, x, y, time }
    },
    { capture: true },
  )
}
