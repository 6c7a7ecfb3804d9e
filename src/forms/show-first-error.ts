import { scrollToError } from '@/common/scroll'

/** Scrolls to the first field with an error, and focuses the input to correct. */
export async function showFirstError(page: ParentNode | undefined): Promise<void> {
  // Waits until the save has ended, because the page can't be focused before.
  await new Promise((resolve) => setTimeout(resolve))
  const invalidField = page?.querySelector('.wrong')
  const textInputSelector = '.box:is(input, textarea):not([readonly])'
  const textInputs = [...(invalidField?.querySelectorAll<HTMLInputElement>(textInputSelector) ?? [])]
  // In a pair of inputs, often only one is invalid.
  const invalidInputs = textInputs.filter((input) => input.ariaInvalid === 'true')
  const candidates = invalidInputs.length ? invalidInputs : textInputs
  const otherControl = invalidField?.querySelector<HTMLElement>('input, button:not(:disabled)')
  const elementToFocus = candidates.find(({ value }) => !value) ?? candidates[0] ?? otherControl
  elementToFocus?.focus({ preventScroll: true })
  // Scrolls last, because focusing a select box scrolls to its list.
  await scrollToError(page, '.wrong')
}
