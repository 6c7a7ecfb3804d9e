/**
 * Returns the text of a textarea that wraps long lines but takes no line breaks, and replaces pasted ones with blanks.
 */
export function readSingleLine(event: Event): string {
  const textarea = event.target as HTMLTextAreaElement
  const line = textarea.value.replace(/\s*\n\s*/g, ' ')
  if (line !== textarea.value) textarea.value = line
  return line
}
