import { nextTick } from 'vue'

/**
 * Scrolls until the page's first error is `offset` pixels below the top. Searches only this page, because the pages
 * below it stay in the document.
 */
export async function scrollToError(
  page: ParentNode | null | undefined,
  selector = '.msg--active',
  offset = 100,
): Promise<void> {
  await nextTick()
  const errorElement = page?.querySelector<HTMLElement>(selector)
  if (!errorElement) return
  errorElement.style.scrollMarginTop = `${offset}px`
  errorElement.scrollIntoView({ behavior: 'smooth', block: 'start' })
}

/** Scrolls a horizontal list until the entry is in its middle. Doesn't scroll if the entry is fully visible. */
export function scrollToEntry(list: Element | null | undefined, entry: Element | null | undefined): void {
  if (!list || !entry) return
  const { left, right } = entry.getBoundingClientRect()
  const visibleArea = list.getBoundingClientRect()
  if (left < visibleArea.left || right > visibleArea.right)
    list.scrollLeft += (left + right - visibleArea.left - visibleArea.right) / 2
}
