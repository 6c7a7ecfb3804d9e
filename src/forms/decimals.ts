/** What a field for amounts keeps of the typed text, and what it tells the doctor about the rest. */
export function limitDecimals(
  typed: string,
  decimals: number,
  maximum = Number.POSITIVE_INFINITY,
): { text: string; warning?: string } {
  const [whole = '', ...rest] = typed.replace(/[^\d.]/g, '').split('.')
  const fraction = rest.join('')
  const text = rest.length ? `${whole}.${fraction.slice(0, decimals)}` : whole
  if (Number(text) > maximum) return { text: String(maximum), warning: `最大${maximum}` }
  return fraction.length > decimals ? { text, warning: `只能${'零一二三四'[decimals]}位小数` } : { text }
}
