/** What most lists can be asked, in the columns that most tables have. */
import dayjs from 'dayjs'
import { type BusinessTableName, businessTables } from '@/database/business-tables'
import { type FilterCondition, filterByName, filterByText } from './query/condition'
import type { DayRange, FilterOption } from './types'

/** What a filter with choices holds while nothing is chosen. */
export const NO_FILTER = '0'

export const createFilterOptions = (name: string, ...others: FilterOption[]): FilterOption[] => [
  { value: NO_FILTER, text: name },
  ...others,
]

/** Narrows a list to records of which something is so, "1", or isn't, "2". */
export const createYesNoOptions = (name: string): FilterOption[] =>
  createFilterOptions(
    name,
    { value: '1', text: '是', chosen: `${name}：是` },
    { value: '2', text: '否', chosen: `${name}：否` },
  )

const statuses = ['已上传', '未上传', '上传失败']
export const uploadStatusList = createFilterOptions(
  '上传状态',
  ...statuses.map((text) => ({ value: text, text })),
)

/** What a filter asks, or nothing while it is not set. */
export type OptionalFilter = FilterCondition | false | undefined

/** A name, or a part of an ID number: names have letters and dots of all kinds, but no digits. */
export const filterByResident = (text: string, name = 'residentName', number = 'certNumId'): OptionalFilter =>
  text !== '' && (/\d/.test(text) ? filterByText(number, text) : filterByName(name, text))

export const filterByGrid = (code: string): OptionalFilter =>
  code !== '' && { column: 'divisionId', operator: '=', values: [code] }

export const filterByUploadStatus = (table: BusinessTableName, status: string): OptionalFilter =>
  status !== NO_FILTER && filterByText(businessTables[table].status, status)

/** From the beginning of the first day to the end of the last. */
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

export const combineFilters = (...asked: OptionalFilter[]): FilterCondition[] =>
  asked.flatMap((one) => one || [])
