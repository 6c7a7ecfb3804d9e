/** What can be asked of the lists of visits, whatever their kind. */
import dayjs from 'dayjs'
import { getQuarterRange } from '@/common/dates'
import type { BusinessTableName } from '@/database/business-tables'
import type { Condition } from '@/lists/query/condition'
import type { DayRange } from '@/lists/types'
import {
  ANY,
  type Asked,
  allOf,
  boundsOf,
  hasUploadStatus,
  isInGrid,
  isNamed,
  isWithin,
  options,
  yesOrNo,
} from '@/lists/usual-filters'

const NO_RANGE: DayRange = []

export const visitFilters = {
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
export type VisitFilters = typeof visitFilters

export const appendList = yesOrNo('追加随访')
export const quarterStatusList = options(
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
const isAdditional = (append: string): Asked =>
  append !== ANY && {
    column: 'nextFlupDate',
    since: 'followupDate',
    operator: append === '1' ? '=' : '<>',
    values: [ADDITIONAL_VISIT_MS],
  }

/** A chosen range takes the place of the current quarter. */
function isVisited({ followupDateRange, quarterComplete }: VisitFilters): Asked {
  const values = followupDateRange.length
    ? boundsOf(followupDateRange)
    : quarterComplete !== ANY && getQuarterBounds()
  const operator = quarterComplete === '2' ? 'outside' : 'between'
  return values && { column: 'followupDate', operator, values }
}

export const visitConditions = (table: BusinessTableName, filters: VisitFilters): Condition[] =>
  allOf(
    isNamed(filters.searchText),
    isInGrid(filters.divisionId),
    hasUploadStatus(table, filters.uploadStatus),
    isAdditional(filters.append),
    isVisited(filters),
    isWithin('nextFlupDate', filters.nextFlupDateRange),
    isWithin('lastTime', filters.lastTime),
  )
