/** Counts the residents who were visited in each quarter and month of a year, and those who are due. */
import dayjs from 'dayjs'
import { queryWithCache } from '../query/query-cache'
import type { CountedRecords } from '../types'
import { buildCountedRowsCondition } from './counted-condition'

export interface VisitCounts {
  /** Quarter from 1 to 4, or month from 1 to 12. */
  value: number
  label: string
  visited: number
  unvisited: number
  /** Number of residents whose next visit is due. */
  nextCount: number
}

export interface QuarterCounts extends VisitCounts {
  months: VisitCounts[]
}

const QUARTER_LABELS = ['一季度(1-3月)', '二季度(4-6月)', '三季度(7-9月)', '四季度(10-12月)']

/**
 * A group of residents who were visited in the same months, and whose next visits are due in the same months. `visited`
 * and `due` are bit sets of these months: bit 1 stands for January, bit 12 for December.
 */
interface ResidentGroup {
  visited: number | null
  due: number | null
  residents: number
}

/** Returns SQL for the month of a time, from 1 to 12: the number of months that have begun by then. */
const buildMonthSql = (column: string, monthStarts: readonly number[]) =>
  monthStarts
    .slice(0, 12)
    .map((_, position) => `(${column} >= ?${position + 1})`)
    .join(' + ')

/**
 * Groups the residents by the months of their visits. Monthly counts wouldn't be enough: their sum counts a resident
 * several times a quarter.
 */
async function readResidentGroups(records: CountedRecords, divisionId: string, year: number) {
  const monthStarts = Array.from({ length: 13 }, (_, month) => new Date(year, month, 1).getTime())
  const sqlValues: unknown[] = [...monthStarts]
  const condition = buildCountedRowsCondition(records, divisionId, sqlValues)
  // The filter runs before the month is computed, because most dates are in other years.
  const buildMonthSetSql = (column: string) =>
    `sum(DISTINCT 1 << (${buildMonthSql(column, monthStarts)})) FILTER (WHERE ${column} >= ?1 AND ${column} < ?13)`
  return queryWithCache<ResidentGroup>(
    `SELECT visited, due, count(*) AS residents FROM (
       SELECT ${buildMonthSetSql('followupDate')} AS visited, ${buildMonthSetSql('nextFlupDate')} AS due
       FROM ${records.tableName} WHERE ${condition} GROUP BY certNumId
     ) GROUP BY visited, due`,
    sqlValues,
  )
}

const getMonthBits = (firstMonth: number, count: number) => ((1 << count) - 1) << firstMonth

export async function readQuarterCounts(
  records: CountedRecords,
  divisionId: string,
  year = dayjs().year(),
): Promise<QuarterCounts[]> {
  const groups = await readResidentGroups(records, divisionId, year).catch((error) => {
    console.error('随访统计失败', error)
    return []
  })
  const countResidents = (isCounted: (group: ResidentGroup) => boolean | number) =>
    groups.reduce((sum, group) => sum + (isCounted(group) ? group.residents : 0), 0)
  const residentCount = countResidents(() => true)
  /**
   * Counts residents without a visit in `visitMonthBits` as unvisited. For the counts of a month, these bits stand for
   * all months of its quarter up to that one.
   */
  const createVisitCounts = (
    quarterOrMonth: number,
    label: string,
    monthBits: number,
    visitMonthBits = monthBits,
  ): VisitCounts => ({
    value: quarterOrMonth,
    label,
    visited: countResidents(({ visited }) => (visited ?? 0) & monthBits),
    unvisited: residentCount - countResidents(({ visited }) => (visited ?? 0) & visitMonthBits),
    nextCount: countResidents(({ due }) => (due ?? 0) & monthBits),
  })
  return QUARTER_LABELS.map((label, quarter) => {
    const firstMonth = quarter * 3 + 1
    return {
      ...createVisitCounts(quarter + 1, label, getMonthBits(firstMonth, 3)),
      months: [0, 1, 2].map((offset) =>
        createVisitCounts(
          firstMonth + offset,
          `${firstMonth + offset}月`,
          getMonthBits(firstMonth + offset, 1),
          getMonthBits(firstMonth, offset + 1),
        ),
      ),
    }
  })
}
