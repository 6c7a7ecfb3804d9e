/** Filters that most lists have in common. */
import dayjs from 'dayjs'
import { type BusinessTableName, businessTables } from '@/database/business-tables'
import { type FilterCondition, filterByName, filterByText } from './query/condition'
import type { DayRange, FilterOption } from './types'

/** Value of a choice filter that isn't set. */
export const NO_FILTER = '0'

export const createFilterOptions = (filterName: string, ...otherOptions: FilterOption[]): FilterOption[] => [
  { value: NO_FILTER, text: filterName },
  ...otherOptions,
]

/** Options to list records that meet a condition ("1"), or those that don't ("2"). */
export const createYesNoOptions = (filterName: string): FilterOption[] =>
  createFilterOptions(
    filterName,
    { value: '1', text: '是', chosen: `${filterName}：是` },
    { value: '2', text: '否', chosen: `${filterName}：否` },
  )

const UPLOAD_STATUSES = ['已上传', '未上传', '上传失败']
export const uploadStatusList = createFilterOptions(
  '上传状态',
  ...UPLOAD_STATUSES.map((text) => ({ value: text, text })),
)

/** The condition of a filter, or a falsy value if the filter isn't set. */
export type OptionalFilter = FilterCondition | false | undefined

/** Searches by ID number if the text contains a digit, and otherwise by name. */
export const filterByResident = (
  text: string,
  nameColumn = 'residentName',
  numberColumn = 'certNumId',
): OptionalFilter =>
  text !== '' && (/\d/.test(text) ? filterByText(numberColumn, text) : filterByName(nameColumn, text))

export const filterByGrid = (code: string): OptionalFilter =>
  code !== '' && { column: 'divisionId', operator: '=', values: [code] }

export const filterByUploadStatus = (table: BusinessTableName, status: string): OptionalFilter =>
  status !== NO_FILTER && filterByText(businessTables[table].status, status)

/** Returns the start of the first day and the end of the last, or undefined if a day is missing. */
export function getTimeBounds([first, last]: DayRange): number[] | undefined {
  const bounds = [
    dayjs(first || null)
      .startOf('day')
      .valueOf(),
    dayjs(last || null)
      .endOf('day')
      .valueOf(),
  ]
  return bounds.some(Number.isNaN) ? undefined : bounds
}

export function filterByDays(column: string, range: DayRange): OptionalFilter {
  const values = getTimeBounds(range)
  return values && { column, operator: 'between', values }
}

export const combineFilters = (...filters: OptionalFilter[]): FilterCondition[] =>
  filters.flatMap((one) => one || [])
