/** Counts the records of each day, for the calendar above a list. */
import dayjs from 'dayjs'
import { notDeletedCondition } from '@/database/soft-delete'
import { queryWithCache } from '../query/query-cache'
import type { CountedRecords, DayRange } from '../types'
import { buildCountedRowsCondition } from './counted-condition'

const DAY_MS = 86_400_000
const DAY_FORMAT = 'YYYY-MM-DD'

/** Maps days such as "2026-12-31" to the number of their records. */
export type DayCounts = ReadonlyMap<string, number>

/** Keeps only the latest visit of each resident, because it determines when the next one is due. */
const buildLatestVisitCondition = ({ tableName, type }: CountedRecords) =>
  `(certNumId IS NULL OR certNumId = '' OR NOT EXISTS (
    SELECT 1 FROM ${tableName} AS later WHERE later.certNumId = ${tableName}.certNumId
      ${type === undefined ? '' : `AND later.type = ${tableName}.type`}
      AND later.followupDate > ifnull(${tableName}.followupDate, -9e999) AND ${notDeletedCondition('later')}
  ))`

/**
 * Counts the records of each day since the beginning of last year. For due visits, counts only each resident's latest
 * visit unless `countsAll` is set.
 */
export async function readDayCounts(
  records: CountedRecords,
  dateField: string,
  divisionId: string,
  countsAll = false,
): Promise<DayCounts> {
  const timeZoneOffsetMs = new Date().getTimezoneOffset() * 60_000
  const sqlValues: unknown[] = [timeZoneOffsetMs, dayjs().subtract(1, 'year').startOf('year').valueOf()]
  const conditions = [buildCountedRowsCondition(records, divisionId, sqlValues)]
  if (dateField === 'nextFlupDate' && !countsAll) conditions.push(buildLatestVisitCondition(records))
  const rows = await queryWithCache<{ day: number; records: number }>(
    `SELECT CAST((${dateField} - ?1) / ${DAY_MS} AS INTEGER) AS day, count(*) AS records
     FROM ${records.tableName} WHERE ${dateField} >= ?2 AND ${dateField} <> '' AND ${conditions.join(' AND ')} GROUP BY day`,
    sqlValues,
  )
  return new Map(
    rows.map(({ day, records }) => [dayjs(day * DAY_MS + timeZoneOffsetMs).format(DAY_FORMAT), records]),
  )
}

export const countRecordsInRange = (counts: DayCounts, [first = '', last = first]: DayRange): number =>
  [...counts].reduce((sum, [day, records]) => sum + (day >= first && day <= last ? records : 0), 0)

const getMonthRange = (monthsFromNow: number): DayRange => {
  const day = dayjs().add(monthsFromNow, 'month')
  return [day.startOf('month').format(DAY_FORMAT), day.endOf('month').format(DAY_FORMAT)]
}

/** Ranges relative to today, which the calendar offers as buttons. */
export const QUICK_RANGES = {
  week: {
    label: '本周',
    range: (): DayRange => {
      // The week starts on Monday here, but on Sunday in dayjs.
      const monday = dayjs().subtract(1, 'day').startOf('week').add(1, 'day')
      return [monday.format(DAY_FORMAT), monday.add(6, 'day').format(DAY_FORMAT)]
    },
  },
  month: { label: '本月', range: () => getMonthRange(0) },
  nextMonth: { label: '下月', range: () => getMonthRange(1) },
  lastMonth: { label: '上月', range: () => getMonthRange(-1) },
  currentYear: {
    label: '本年度',
    range: (): DayRange => [
      dayjs().startOf('year').format(DAY_FORMAT),
      dayjs().endOf('year').format(DAY_FORMAT),
    ],
  },
}
