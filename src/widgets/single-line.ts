/** Returns the text of a textarea on one line. Replaces pasted line breaks with blanks, in the textarea as well. */
export function readSingleLine(event: Event): string {
  const textarea = event.target as HTMLTextAreaElement
  const line = textarea.value.replace(/\s*\n\s*/g, ' ')
  if (line !== textarea.value) textarea.value = line
  return line
}
