/** What can be asked of the lists of visits, whatever their kind. */
import dayjs from 'dayjs'
import { getQuarterRange } from '@/common/dates'
import { isChinese } from '@/common/text'
import { type Condition, contains } from '@/lists/query/condition'
import type { DayRange, FilterOption } from '@/lists/types'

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

const options = (name: string, ...others: FilterOption[]) => [{ value: '0', text: name }, ...others]
const sameText = (text: string): FilterOption => ({ value: text, text })

export const uploadStatusList = options('上传状态', ...['已上传', '未上传', '上传失败'].map(sameText))
export const appendList = options('追加随访', { value: '1', text: '是' }, { value: '2', text: '否' })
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

/** From the beginning of the first day to the end of the last. */
function boundsOf([first, last]: DayRange) {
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

const within = (column: string, range: DayRange): Condition | undefined => {
  const values = boundsOf(range)
  return values && { column, operator: 'between', values }
}

type Ask = (filters: VisitFilters) => Condition | false | undefined

/** A name, or a part of an ID number. */
const search: Ask = ({ searchText }) =>
  searchText !== '' && contains(isChinese(searchText) ? 'residentName' : 'certNumId', searchText)

const grid: Ask = ({ divisionId }) =>
  divisionId !== '' && { column: 'divisionId', operator: '=', values: [divisionId] }

const uploadStatus: Ask = (filters) =>
  filters.uploadStatus !== '0' && contains('uploadStatus', filters.uploadStatus)

const additionalVisit: Ask = ({ append }) =>
  append !== '0' && {
    column: 'nextFlupDate',
    since: 'followupDate',
    operator: append === '1' ? '=' : '<>',
    values: [ADDITIONAL_VISIT_MS],
  }

/** A chosen range takes the place of the current quarter. */
const visitDate: Ask = ({ followupDateRange, quarterComplete }) => {
  const values = followupDateRange.length
    ? boundsOf(followupDateRange)
    : quarterComplete !== '0' && getQuarterBounds()
  return (
    values && { column: 'followupDate', operator: quarterComplete === '2' ? 'outside' : 'between', values }
  )
}

const nextDate: Ask = ({ nextFlupDateRange }) => within('nextFlupDate', nextFlupDateRange)
const savedTime: Ask = ({ lastTime }) => within('lastTime', lastTime)

const asks = [search, grid, uploadStatus, additionalVisit, visitDate, nextDate, savedTime]

export const visitConditions = (filters: VisitFilters): Condition[] =>
  asks.flatMap((ask) => ask(filters) || [])
