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
