import { getAnalysisIdCard } from '@/common/id-card'
import type { TableRow } from '@/database/schema'
import { isDueVisitRow } from '@/database/unsent'
import { getPopulationTags } from '@/dictionary/population-tags'
import { NO_FILTER } from '@/lists/common-filters'
import { type ListQuery, type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { PagedRows, Pagination } from '@/lists/types'
import { wasResidentMet } from '../form/codes'
import type { VisitRecordKind, VisitTable } from '../kind'
import { createVisitConditions, getQuarterBounds, type VisitFilters } from './filters'

const LIST_COLUMNS = [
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

const LIST_FORM_FIELDS = ['specPopClass', 'addFollowUpTimes', 'compeleteRate', 'visitEffect', 'firstFollowUp']

type StoredVisitRow = RowWithForm<Pick<TableRow<VisitTable>, (typeof LIST_COLUMNS)[number]>>

export function getFollowupStatus(followupDate: unknown): '已随访' | '未随访' {
  const [first, last] = getQuarterBounds()
  const time = Number(followupDate)
  return time >= first && time <= last ? '已随访' : '未随访'
}

/** Returns the latest quarter with additional visits, and their number. `list` has one number per quarter. */
export function getLastAddFollowUpTime(list: unknown): { addFollowUpTime: number; followupQuarter: number } {
  const countsByQuarter = Array.isArray(list) ? list.map(Number) : []
  const lastQuarterIndex = countsByQuarter.findLastIndex((count) => count > 0)
  return { addFollowUpTime: countsByQuarter[lastQuarterIndex] ?? 0, followupQuarter: lastQuarterIndex + 1 }
}

function toVisitRow({ form, ...row }: StoredVisitRow) {
  const { addFollowUpTime, followupQuarter } = getLastAddFollowUpTime(form.addFollowUpTimes)
  return {
    ...row,
    form,
    // A due visit has nothing to upload yet.
    uploadStatus: isDueVisitRow(row, form.firstFollowUp) ? '待随访' : row.uploadStatus,
    age: getAnalysisIdCard(row.certNumId, 'age'),
    specClassIcons: getPopulationTags(form.specPopClass),
    followupQuarter,
    addFollowUpTimeShow: '★'.repeat(addFollowUpTime),
  }
}

export type VisitRow = ReturnType<typeof toVisitRow>

/**
 * Returns whether the total includes only the latest visit of each resident. When the doctor looks for residents who are
 * due, the next date of an earlier visit is outdated. When the doctor looks for unsent visits, all of them count.
 */
const countsLatestVisitsOnly = ({
  quarterComplete,
  nextFlupDateRange,
  uploadStatus,
}: VisitFilters): boolean =>
  (quarterComplete === '2' || nextFlupDateRange.length > 0) && uploadStatus === NO_FILTER

/** Reads a page of the list. `extraContent` names further columns and form fields to read. */
export async function readVisits<ExtraContent extends object = object>(
  { table, type }: VisitRecordKind,
  filters: VisitFilters,
  page: Pagination,
  extraContent: Partial<Pick<ListQuery, 'columns' | 'formFields'>> = {},
): Promise<PagedRows<VisitRow & ExtraContent>> {
  const { columns = [], formFields = [] } = extraContent
  const { rows, total, listed } = await readListPage<StoredVisitRow & ExtraContent>(
    {
      table,
      kind: type === undefined ? [] : [{ column: 'type', operator: '=', values: [type] }],
      conditions: createVisitConditions(table, filters),
      columns: [...LIST_COLUMNS, ...columns],
      formFields: [...LIST_FORM_FIELDS, ...formFields],
      order: ['lastTime', 'followupDate'],
      latest: filters.checked ? undefined : { per: 'certNumId', by: 'followupDate' },
    },
    page,
  )
  return {
    rows: rows.map((row) => ({ ...row, ...toVisitRow(row) })),
    total: countsLatestVisitsOnly(filters) ? listed : total,
    listed,
  }
}

/** Returns whether a visit is filled in. Missed visits count as complete. */
export const isVisitComplete = ({ form }: VisitRow): boolean =>
  Number.parseInt(String(form.compeleteRate), 10) === 100 || !wasResidentMet(form)
