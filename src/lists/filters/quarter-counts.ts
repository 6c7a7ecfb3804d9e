/** How many residents were visited in each quarter and month of a year, and how many are due. */
import dayjs from 'dayjs'
import { queryWithCache } from '../query/unchanged'
import type { CountedRecords } from '../types'
import { buildCountedCondition } from './counted-rows'

export interface VisitCounts {
  /** 1 to 4, or 1 to 12. */
  value: number
  label: string
  visited: number
  unvisited: number
  /** Due for their next visit. */
  nextCount: number
}

export interface QuarterCounts extends VisitCounts {
  months: VisitCounts[]
}

const QUARTERS = ['一季度(1-3月)', '二季度(4-6月)', '三季度(7-9月)', '四季度(10-12月)']

/** Residents alike: bit 1 stands for January, bit 12 for December. */
interface Group {
  visited: number | null
  due: number | null
  residents: number
}

/** Counts the months that have begun. */
const monthOf = (column: string, starts: readonly number[]) =>
  starts
    .slice(0, 12)
    .map((_, position) => `(${column} >= ?${position + 1})`)
    .join(' + ')

/** A resident who comes twice in a quarter counts once, so months can't be added up: each resident keeps a set of them. */
async function readGroups(records: CountedRecords, divisionId: string, year: number) {
  const starts = Array.from({ length: 13 }, (_, month) => new Date(year, month, 1).getTime())
  const values: unknown[] = [...starts]
  const counted = buildCountedCondition(records, divisionId, values)
  // Most dates are outside of the year.
  const months = (column: string) =>
    `sum(DISTINCT 1 << (${monthOf(column, starts)})) FILTER (WHERE ${column} >= ?1 AND ${column} < ?13)`
  return queryWithCache<Group>(
    `SELECT visited, due, count(*) AS residents FROM (
       SELECT ${months('followupDate')} AS visited, ${months('nextFlupDate')} AS due
       FROM ${records.tableName} WHERE ${counted} GROUP BY certNumId
     ) GROUP BY visited, due`,
    values,
  )
}

const monthsFrom = (first: number, count: number) => ((1 << count) - 1) << first

export async function readQuarterCounts(
  counted: CountedRecords,
  divisionId: string,
  year = dayjs().year(),
): Promise<QuarterCounts[]> {
  const groups = await readGroups(counted, divisionId, year).catch((error) => {
    console.error('随访统计失败', error)
    return []
  })
  const residents = (has: (group: Group) => boolean | number) =>
    groups.reduce((sum, group) => sum + (has(group) ? group.residents : 0), 0)
  const total = residents(() => true)
  /** Who hasn't come since `since` counts as not visited. */
  const counts = (value: number, label: string, months: number, since = months): VisitCounts => ({
    value,
    label,
    visited: residents(({ visited }) => (visited ?? 0) & months),
    unvisited: total - residents(({ visited }) => (visited ?? 0) & since),
    nextCount: residents(({ due }) => (due ?? 0) & months),
  })
  return QUARTERS.map((label, quarter) => {
    const first = quarter * 3 + 1
    return {
      ...counts(quarter + 1, label, monthsFrom(first, 3)),
      months: [0, 1, 2].map((later) =>
        counts(
          first + later,
          `${first + later}月`,
          monthsFrom(first + later, 1),
          monthsFrom(first, later + 1),
        ),
      ),
    }
  })
}
