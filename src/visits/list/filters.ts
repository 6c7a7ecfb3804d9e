/** Defines the filters that all visit lists share. */
import dayjs from 'dayjs'
import { getQuarterRange } from '@/common/dates'
import type { BusinessTableName } from '@/database/business-tables'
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
} from '@/lists/common-filters'
import type { FilterCondition } from '@/lists/query/condition'
import type { DayRange } from '@/lists/types'

const NO_DAY_RANGE: DayRange = []

export const defaultVisitFilters = {
  searchText: '',
  /** "1" visited in the current quarter, "2" not visited. */
  quarterComplete: '0',
  uploadStatus: '0',
  /** "1" if the next visit is an additional one, "2" if not. */
  append: '0',
  divisionId: '',
  /** The range of days on which the visit was saved. */
  lastTime: NO_DAY_RANGE,
  followupDateRange: NO_DAY_RANGE,
  followupDateTitle: '',
  followupDateQuarter: 0,
  followupDateMonth: 0,
  nextFlupDateRange: NO_DAY_RANGE,
  /** Shows all visits instead of each resident's latest one. */
  checked: false,
}
export type VisitFilters = typeof defaultVisitFilters

export const appendList = createYesNoOptions('追加随访')
export const quarterStatusList = createFilterOptions(
  '随访情况',
  { value: '1', text: '已随访-本季度' },
  { value: '2', text: '未随访-本季度' },
)

const ADDITIONAL_VISIT_INTERVAL_MS = 13 * 24 * 60 * 60 * 1000

export const getQuarterBounds = (date = dayjs()) => {
  const { startTimestamp, endTimestamp } = getQuarterRange(Math.floor(date.month() / 3) + 1, date.year())
  return [startTimestamp, endTimestamp] as const
}

/** Recognises an additional visit by the default interval of 13 days. */
const filterByAdditionalVisit = (append: string): OptionalFilter =>
  append !== NO_FILTER && {
    column: 'nextFlupDate',
    since: 'followupDate',
    operator: append === '1' ? '=' : '<>',
    values: [ADDITIONAL_VISIT_INTERVAL_MS],
  }

/** Filters by the selected range of days, or else by the current quarter. */
function filterByVisitDate({ followupDateRange, quarterComplete }: VisitFilters): OptionalFilter {
  const timeBounds = followupDateRange.length
    ? getTimeBounds(followupDateRange)
    : quarterComplete !== NO_FILTER && getQuarterBounds()
  const operator = quarterComplete === '2' ? 'outside' : 'between'
  return timeBounds && { column: 'followupDate', operator, values: timeBounds }
}

export const createVisitConditions = (table: BusinessTableName, filters: VisitFilters): FilterCondition[] =>
  combineFilters(
    filterByResident(filters.searchText),
    filterByGrid(filters.divisionId),
    filterByUploadStatus(table, filters.uploadStatus),
    filterByAdditionalVisit(filters.append),
    filterByVisitDate(filters),
    filterByDays('nextFlupDate', filters.nextFlupDateRange),
    filterByDays('lastTime', filters.lastTime),
  )
