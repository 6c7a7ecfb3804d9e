const lunarFormat = new Intl.DateTimeFormat('zh-u-ca-chinese', { month: 'long', day: 'numeric' })
const EXCEPTIONAL_DAY_NAMES: Record<number, string> = { 20: '二十', 30: '三十' }

/** Returns the day of the lunar calendar, such as "初八", or the month's name on its first day. */
export function formatLunarDay(date: Date): string {
  const parts = lunarFormat.formatToParts(date)
  const getPart = (name: string) => parts.find(({ type }) => type === name)?.value ?? ''
  const day = Number.parseInt(getPart('day'), 10)
  if (day === 1) return getPart('month')
  return (
    EXCEPTIONAL_DAY_NAMES[day] ?? `${'初十廿'[Math.ceil(day / 10) - 1]}${'十一二三四五六七八九'[day % 10]}`
  )
}
