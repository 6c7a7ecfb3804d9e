/** What the lists of visits show of a stored visit. */
import { getAnalysisIdCard } from '@/common/id-card'
import type { TableRow } from '@/database/schema'
import { isDueVisitRow } from '@/database/unsent'
import { getPopulationTags } from '@/dictionary/population-tags'
import { type ListQuery, type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { PagedRows, Pagination } from '@/lists/types'
import { NO_FILTER } from '@/lists/usual-filters'
import { wasResidentMet } from '../form/codes'
import type { VisitRecordKind, VisitTable } from '../kind'
import { createVisitConditions, getQuarterBounds, type VisitFilters } from './filters'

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

type StoredRow = RowWithForm<Pick<TableRow<VisitTable>, (typeof COLUMNS)[number]>>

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
    uploadStatus: isDueVisitRow(row, form.firstFollowUp) ? '待随访' : row.uploadStatus,
    age: getAnalysisIdCard(row.certNumId, 'age'),
    specClassIcons: getPopulationTags(form.specPopClass),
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
  (quarterComplete === '2' || nextFlupDateRange.length > 0) && uploadStatus === NO_FILTER

/** `more` is what a list shows besides: columns, and fields of the stored form. */
export async function readVisits<More extends object = object>(
  { table, type }: VisitRecordKind,
  filters: VisitFilters,
  page: Pagination,
  more: Partial<Pick<ListQuery, 'columns' | 'formFields'>> = {},
): Promise<PagedRows<VisitRow & More>> {
  const { columns = [], formFields = [] } = more
  const { rows, total, listed } = await readListPage<StoredRow & More>(
    {
      table,
      kind: type === undefined ? [] : [{ column: 'type', operator: '=', values: [type] }],
      conditions: createVisitConditions(table, filters),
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
  Number.parseInt(String(form.compeleteRate), 10) === 100 || !wasResidentMet(form)
