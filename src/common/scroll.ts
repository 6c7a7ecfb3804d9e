import { nextTick } from 'vue'

/**
 * Brings the first error of a page (its root element) into view, `offset` pixels below the top. Only that page is
 * searched, because the pages under it stay in the document.
 */
export async function scrollToError(
  page: ParentNode | null | undefined,
  selector = '.msg--active',
  offset = 100,
): Promise<void> {
  await nextTick()
  const error = page?.querySelector<HTMLElement>(selector)
  if (!error) return
  error.style.scrollMarginTop = `${offset}px`
  error.scrollIntoView({ behavior: 'smooth', block: 'start' })
}

/** Brings an entry to the middle of a line that scrolls sideways. In full sight it stays where the finger has found it. */
export function scrollToEntry(line: Element | null | undefined, entry: Element | null | undefined): void {
  if (!line || !entry) return
  const { left, right } = entry.getBoundingClientRect()
  const shown = line.getBoundingClientRect()
  if (left < shown.left || right > shown.right)
    line.scrollLeft += (left + right - shown.left - shown.right) / 2
}
