/** How many records fall on each day, for the calendar above a list. */
import dayjs from 'dayjs'
import { notDeletedCondition } from '@/database/soft-delete'
import { queryWithCache } from '../query/unchanged'
import type { CountedRecords, DayRange } from '../types'
import { buildCountedCondition } from './counted-rows'

const DAY_MS = 86_400_000
const FORMAT = 'YYYY-MM-DD'

/** "YYYY-MM-DD" to the number of records. */
export type DayCounts = ReadonlyMap<string, number>

/** Whoever has come since is due by the later visit alone. */
const isLatest = ({ tableName, type }: CountedRecords) =>
  `(certNumId IS NULL OR certNumId = '' OR NOT EXISTS (
    SELECT 1 FROM ${tableName} AS later WHERE later.certNumId = ${tableName}.certNumId
      ${type === undefined ? '' : `AND later.type = ${tableName}.type`}
      AND later.followupDate > ifnull(${tableName}.followupDate, -9e999) AND ${notDeletedCondition('later')}
  ))`

/** From the beginning of last year on. */
export async function readDayCounts(
  records: CountedRecords,
  dateField: string,
  divisionId: string,
  countsAll = false,
): Promise<DayCounts> {
  const offset = new Date().getTimezoneOffset() * 60_000
  const values: unknown[] = [offset, dayjs().subtract(1, 'year').startOf('year').valueOf()]
  const conditions = [buildCountedCondition(records, divisionId, values)]
  if (dateField === 'nextFlupDate' && !countsAll) conditions.push(isLatest(records))
  const rows = await queryWithCache<{ day: number; records: number }>(
    `SELECT CAST((${dateField} - ?1) / ${DAY_MS} AS INTEGER) AS day, count(*) AS records
     FROM ${records.tableName} WHERE ${dateField} >= ?2 AND ${dateField} <> '' AND ${conditions.join(' AND ')} GROUP BY day`,
    values,
  )
  return new Map(rows.map(({ day, records }) => [dayjs(day * DAY_MS + offset).format(FORMAT), records]))
}

export const countInRange = (counts: DayCounts, [first = '', last = first]: DayRange): number =>
  [...counts].reduce((sum, [day, records]) => sum + (day >= first && day <= last ? records : 0), 0)

const wholeMonth = (months: number): DayRange => {
  const day = dayjs().add(months, 'month')
  return [day.startOf('month').format(FORMAT), day.endOf('month').format(FORMAT)]
}

/** Ranges that a tap chooses, seen from today. */
export const QUICK_RANGES = {
  week: {
    label: '本周',
    range: (): DayRange => {
      // A week ends on Sunday, which dayjs takes for its first day.
      const monday = dayjs().subtract(1, 'day').startOf('week').add(1, 'day')
      return [monday.format(FORMAT), monday.add(6, 'day').format(FORMAT)]
    },
  },
  month: { label: '本月', range: () => wholeMonth(0) },
  nextMonth: { label: '下月', range: () => wholeMonth(1) },
  lastMonth: { label: '上月', range: () => wholeMonth(-1) },
  currentYear: {
    label: '本年度',
    range: (): DayRange => [dayjs().startOf('year').format(FORMAT), dayjs().endOf('year').format(FORMAT)],
  },
}
