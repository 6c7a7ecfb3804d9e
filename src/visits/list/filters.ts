/** What can be asked of the lists of visits, whatever their kind. */
import dayjs from 'dayjs'
import { getQuarterRange } from '@/common/dates'
import type { BusinessTableName } from '@/database/business-tables'
import type { FilterCondition } from '@/lists/query/condition'
import type { DayRange } from '@/lists/types'
import {
  combineFilters,
  createFilterOptions,
  createYesNoOptions,
  filterByDays,
  filterByGrid,
  filterByResident,
  filterByUploadStatus,
  getTimeBounds,
  NO_FILTER,
  type OptionalFilter,
} from '@/lists/usual-filters'

const NO_RANGE: DayRange = []

export const defaultVisitFilters = {
  searchText: '',
  /** "1" visited in the current quarter, "2" not. */
  quarterComplete: '0',
  uploadStatus: '0',
  /** Whether the next visit is an additional one: "1" yes, "2" no. */
  append: '0',
  divisionId: '',
  /** When the record was saved. */
  lastTime: NO_RANGE,
  followupDateRange: NO_RANGE,
  followupDateTitle: '',
  followupDateQuarter: 0,
  followupDateMonth: 0,
  nextFlupDateRange: NO_RANGE,
  /** Every visit instead of each resident's latest. */
  checked: false,
}
export type VisitFilters = typeof defaultVisitFilters

export const appendList = createYesNoOptions('追加随访')
export const quarterStatusList = createFilterOptions(
  '随访情况',
  { value: '1', text: '已随访-本季度' },
  { value: '2', text: '未随访-本季度' },
)

const ADDITIONAL_VISIT_MS = 13 * 24 * 60 * 60 * 1000

export const getQuarterBounds = (date = dayjs()) => {
  const { startTimestamp, endTimestamp } = getQuarterRange(Math.floor(date.month() / 3) + 1, date.year())
  return [startTimestamp, endTimestamp] as const
}

/** Whether the next visit is an additional one. */
const isAdditional = (append: string): OptionalFilter =>
  append !== NO_FILTER && {
    column: 'nextFlupDate',
    since: 'followupDate',
    operator: append === '1' ? '=' : '<>',
    values: [ADDITIONAL_VISIT_MS],
  }

/** A chosen range takes the place of the current quarter. */
function isVisited({ followupDateRange, quarterComplete }: VisitFilters): OptionalFilter {
  const values = followupDateRange.length
    ? getTimeBounds(followupDateRange)
    : quarterComplete !== NO_FILTER && getQuarterBounds()
  const operator = quarterComplete === '2' ? 'outside' : 'between'
  return values && { column: 'followupDate', operator, values }
}

export const createVisitConditions = (table: BusinessTableName, filters: VisitFilters): FilterCondition[] =>
  combineFilters(
    filterByResident(filters.searchText),
    filterByGrid(filters.divisionId),
    filterByUploadStatus(table, filters.uploadStatus),
    isAdditional(filters.append),
    isVisited(filters),
    filterByDays('nextFlupDate', filters.nextFlupDateRange),
    filterByDays('lastTime', filters.lastTime),
  )
