const calendar = new Intl.DateTimeFormat('zh-u-ca-chinese', { month: 'long', day: 'numeric' })
const WHOLE_TENS: Record<number, string> = { 20: '二十', 30: '三十' }

/** The day by which many residents count: "初八", or the name of the month that begins. */
export function formatLunarDay(date: Date): string {
  const parts = calendar.formatToParts(date)
  const part = (name: string) => parts.find(({ type }) => type === name)?.value ?? ''
  const day = Number.parseInt(part('day'), 10)
  if (day === 1) return part('month')
  return WHOLE_TENS[day] ?? `${'初十廿'[Math.ceil(day / 10) - 1]}${'十一二三四五六七八九'[day % 10]}`
}
