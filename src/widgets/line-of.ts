/** What stands in a box that shows a long text on several lines, but takes only one. */
export function readSingleLine(event: Event): string {
  const box = event.target as HTMLTextAreaElement
  const line = box.value.replace(/\s*\n\s*/g, ' ')
  if (line !== box.value) box.value = line
  return line
}
