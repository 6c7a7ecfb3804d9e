/** What most lists can be asked, in the columns that most tables have. */
import dayjs from 'dayjs'
import { type BusinessTableName, businessTables } from '@/database/business-tables'
import { type Condition, contains, containsName } from './query/condition'
import type { DayRange, FilterOption } from './types'

/** What a filter with choices holds while nothing is chosen. */
export const ANY = '0'

export const options = (name: string, ...others: FilterOption[]): FilterOption[] => [
  { value: ANY, text: name },
  ...others,
]

/** Narrows a list to records of which something is so, "1", or isn't, "2". */
export const yesOrNo = (name: string): FilterOption[] =>
  options(
    name,
    { value: '1', text: '是', chosen: `${name}：是` },
    { value: '2', text: '否', chosen: `${name}：否` },
  )

const statuses = ['已上传', '未上传', '上传失败']
export const uploadStatusList = options('上传状态', ...statuses.map((text) => ({ value: text, text })))

/** What a filter asks, or nothing while it is not set. */
export type Asked = Condition | false | undefined

/** A name, or a part of an ID number: names have letters and dots of all kinds, but no digits. */
export const isNamed = (text: string, name = 'residentName', number = 'certNumId'): Asked =>
  text !== '' && (/\d/.test(text) ? contains(number, text) : containsName(name, text))

export const isInGrid = (code: string): Asked =>
  code !== '' && { column: 'divisionId', operator: '=', values: [code] }

export const hasUploadStatus = (table: BusinessTableName, status: string): Asked =>
  status !== ANY && contains(businessTables[table].status, status)

/** From the beginning of the first day to the end of the last. */
export function boundsOf([first, last]: DayRange): number[] | undefined {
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

export function isWithin(column: string, range: DayRange): Asked {
  const values = boundsOf(range)
  return values && { column, operator: 'between', values }
}

export const allOf = (...asked: Asked[]): Condition[] => asked.flatMap((one) => one || [])
