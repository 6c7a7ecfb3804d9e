/** What the lists of visits show of a stored visit. */
import { getAnalysisIdCard } from '@/common/id-card'
import type { TableRow } from '@/database/schema'
import { isAwaitedRow } from '@/database/unsent'
import { populationTags } from '@/dictionary/population-tags'
import { type ListQuery, readPage, type WithForm } from '@/lists/query/page-query'
import type { ListPage, PageWindow } from '@/lists/types'
import { ANY } from '@/lists/usual-filters'
import { hasTakenPlace } from '../form/codes'
import type { VisitSource, VisitTable } from '../kind'
import { getQuarterBounds, type VisitFilters, visitConditions } from './filters'

const COLUMNS = [
  'id',
  'certNumId',
  'residentName',
  'followupDate',
  'nextFlupDate',
  'compeleteRate',
  'reason',
  'uploadStatus',
  'itemId',
  'lastTime',
  'syncOrphanRevertedToNotUploadedAt',
] as const

const FORM_FIELDS = ['specPopClass', 'addFollowUpTimes', 'compeleteRate', 'visitEffect', 'firstFollowUp']

type StoredRow = WithForm<Pick<TableRow<VisitTable>, (typeof COLUMNS)[number]>>

export function getFollowupStatus(followupDate: unknown): '已随访' | '未随访' {
  const [first, last] = getQuarterBounds()
  const time = Number(followupDate)
  return time >= first && time <= last ? '已随访' : '未随访'
}

/** The last quarter with additional visits, and how many it had. The list holds a number for each quarter. */
export function getLastAddFollowUpTime(list: unknown): { addFollowUpTime: number; followupQuarter: number } {
  const times = Array.isArray(list) ? list.map(Number) : []
  const position = times.findLastIndex((count) => count > 0)
  return { addFollowUpTime: times[position] ?? 0, followupQuarter: position + 1 }
}

function toVisitRow({ form, ...row }: StoredRow) {
  const { addFollowUpTime, followupQuarter } = getLastAddFollowUpTime(form.addFollowUpTimes)
  return {
    ...row,
    form,
    // Of a first visit that is only due there is nothing to upload.
    uploadStatus: isAwaitedRow(row, form.firstFollowUp) ? '待随访' : row.uploadStatus,
    age: getAnalysisIdCard(row.certNumId, 'age'),
    specClassIcons: populationTags(form.specPopClass),
    followupQuarter,
    addFollowUpTimeShow: '★'.repeat(addFollowUpTime),
  }
}

export type VisitRow = ReturnType<typeof toVisitRow>

/**
 * Who is still to be visited: whoever was due by an earlier visit has come since. What waits for its upload has to be found
 * in earlier visits, too.
 */
const isPlan = ({ quarterComplete, nextFlupDateRange, uploadStatus }: VisitFilters): boolean =>
  (quarterComplete === '2' || nextFlupDateRange.length > 0) && uploadStatus === ANY

/** `more` is what a list shows besides: columns, and fields of the stored form. */
export async function readVisits<More extends object = object>(
  { table, type }: VisitSource,
  filters: VisitFilters,
  page: PageWindow,
  more: Partial<Pick<ListQuery, 'columns' | 'formFields'>> = {},
): Promise<ListPage<VisitRow & More>> {
  const { columns = [], formFields = [] } = more
  const { rows, total, listed } = await readPage<StoredRow & More>(
    {
      table,
      kind: type === undefined ? [] : [{ column: 'type', operator: '=', values: [type] }],
      conditions: visitConditions(table, filters),
      columns: [...COLUMNS, ...columns],
      formFields: [...FORM_FIELDS, ...formFields],
      order: ['lastTime', 'followupDate'],
      latest: filters.checked ? undefined : { per: 'certNumId', by: 'followupDate' },
    },
    page,
  )
  return {
    rows: rows.map((row) => ({ ...row, ...toVisitRow(row) })),
    total: isPlan(filters) ? listed : total,
    listed,
  }
}

export const isComplete = ({ form }: VisitRow): boolean =>
  Number.parseInt(String(form.compeleteRate), 10) === 100 || !hasTakenPlace(form)
