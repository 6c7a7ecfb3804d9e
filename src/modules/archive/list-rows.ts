/** What the list of archives asks, and what it shows of each. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isBlank } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { getPopulationTags } from '@/dictionary/population-tags'
import type { FilterCondition } from '@/lists/query/condition'
import { filterByText } from '@/lists/query/condition'
import { type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { PagedRows, Pagination } from '@/lists/types'
import {
  combineFilters,
  createFilterOptions,
  filterByGrid,
  filterByResident,
  filterByUploadStatus,
  NO_FILTER,
  type OptionalFilter,
} from '@/lists/usual-filters'
import { archiveCompletenessKeys, getMissingProfileFields } from '@/records/archive'
import { parseRecord, type StoredRecord } from '@/records/stored'

export const defaultArchiveFilters = {
  searchText: '',
  divisionId: '',
  specPopClass: NO_FILTER,
  uploadStatus: NO_FILTER,
  ziliaoStatus: NO_FILTER,
}
export type ArchiveFilters = typeof defaultArchiveFilters

export const specPopClassList = createFilterOptions(
  '人群',
  { value: '1', text: '高血压' },
  { value: '2', text: '糖尿病' },
  { value: '3', text: '高血压或糖尿病' },
)
export const completenessList = createFilterOptions(
  '完整度',
  { value: '1', text: '完整' },
  { value: '2', text: '缺项' },
)

const HYPERTENSION = filterByText('specPopClass', '05')
const DIABETES = filterByText('specPopClass', '06')
const classes: Readonly<Record<string, FilterCondition>> = {
  1: HYPERTENSION,
  2: DIABETES,
  3: { any: [HYPERTENSION, DIABETES] },
}

/** Archives from the server say "100.00". One without a rate is neither complete nor incomplete. */
const isComplete = (chosen: string): OptionalFilter =>
  chosen !== NO_FILTER && {
    column: 'compeleteRate',
    isNumber: true,
    operator: chosen === '1' ? '=' : '<>',
    values: [100],
  }

const COLUMNS = [
  'id',
  'certNumId',
  'residentName',
  'uploadStatus',
  'compeleteRate',
  'lastTime',
  'specPopClass',
  'syncOrphanRevertedToNotUploadedAt',
  'reason',
] as const

/** Where other versions and servers left the name. */
const NAMES = ['residentName', 'residentname', 'resident_name', 'name', 'realName', 'personName', 'userName']

type StoredRow = RowWithForm<Pick<TableRow<'profile'>, (typeof COLUMNS)[number]>>

const nameIn = (record: StoredRecord = {}) => NAMES.map((key) => record[key]).find((name) => !isBlank(name))

const toArchiveRow = ({ form, ...row }: StoredRow) => ({
  ...row,
  form,
  residentName: String(row.residentName || nameIn(form) || nameIn(parseRecord(form.body)) || '(姓名缺失)'),
  age: getAnalysisIdCard(row.certNumId, 'age'),
  specClassIcons: getPopulationTags(row.specPopClass),
  missingFields: getMissingProfileFields(form),
})

export type ListedArchive = ReturnType<typeof toArchiveRow>

export async function readArchives(
  filters: ArchiveFilters,
  page: Pagination,
): Promise<PagedRows<ListedArchive>> {
  const { rows, ...counts } = await readListPage<StoredRow>(
    {
      table: 'profile',
      conditions: combineFilters(
        filterByResident(filters.searchText),
        filterByGrid(filters.divisionId),
        filterByUploadStatus('profile', filters.uploadStatus),
        classes[filters.specPopClass],
        isComplete(filters.ziliaoStatus),
      ),
      columns: COLUMNS,
      formFields: [...new Set([...archiveCompletenessKeys, ...NAMES, 'compeleteRate', 'body'])],
      order: ['lastTime'],
    },
    page,
  )
  return { rows: rows.map(toArchiveRow), ...counts }
}
