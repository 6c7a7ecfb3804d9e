import { scrollToError } from '@/common/scroll'

/** Brings the first field with an error into view, ready to type in. */
export async function showFirstError(page: ParentNode | undefined): Promise<void> {
  // While it saves, the page takes no focus.
  await new Promise((resolve) => setTimeout(resolve))
  const field = page?.querySelector('.wrong')
  const typed = '.box:is(input, textarea):not([readonly])'
  const all = [...(field?.querySelectorAll<HTMLInputElement>(typed) ?? [])]
  // Of two values one may be right.
  const wrong = all.filter((box) => box.ariaInvalid === 'true')
  const boxes = wrong.length ? wrong : all
  const chosen = field?.querySelector<HTMLElement>('input, button:not(:disabled)')
  const box = boxes.find(({ value }) => !value) ?? boxes[0] ?? chosen
  box?.focus({ preventScroll: true })
  // Last: a box that opens its list scrolls to that, and the field would stay above the page.
  await scrollToError(page, '.wrong')
}
