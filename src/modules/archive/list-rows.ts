/** Loads the rows of the archive list, and defines its filters. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isBlank } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { getPopulationTags } from '@/dictionary/population-tags'
import {
  combineFilters,
  createFilterOptions,
  filterByGrid,
  filterByResident,
  filterByUploadStatus,
  NO_FILTER,
  type OptionalFilter,
} from '@/lists/common-filters'
import type { FilterCondition } from '@/lists/query/condition'
import { filterByText } from '@/lists/query/condition'
import { type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { PagedRows, Pagination } from '@/lists/types'
import { archiveCompletenessKeys, getMissingProfileFields } from '@/records/archive'
import { parseRecord, type StoredRecord } from '@/records/stored-record'

/**
 * ArchiveFilters is derived from this object, so a filter added here becomes part of the type that
 * readArchives and the list configuration share. With these defaults, no condition narrows the
 * list.
 */
export const defaultArchiveFilters = {
  searchText: '',
  divisionId: '',
  specPopClass: NO_FILTER,
  uploadStatus: NO_FILTER,
  ziliaoStatus: NO_FILTER,
}
export type ArchiveFilters = typeof defaultArchiveFilters

/**
 * The values are the keys of popClassFilters, so an option added here needs an entry there, or
 * choosing it filters nothing.
 */
export const specPopClassList = createFilterOptions(
  '人群',
  { value: '1', text: '高血压' },
  { value: '2', text: '糖尿病' },
  { value: '3', text: '高血压或糖尿病' },
)
/**
 * filterByCompleteness compares only with '1'. Each other value except NO_FILTER selects rates
 * that differ from 100.
 */
export const completenessOptions = createFilterOptions(
  '完整度',
  { value: '1', text: '完整' },
  { value: '2', text: '缺项' },
)

/**
 * The column can hold several codes in one text, such as '02,05', so the code is searched for
 * within the text.
 */
const hypertensionFilter = filterByText('specPopClass', '05')
const diabetesFilter = filterByText('specPopClass', '06')
/**
 * The lookup gives undefined for NO_FILTER, which leaves the population unrestricted.
 */
const popClassFilters: Readonly<Record<string, FilterCondition>> = {
  1: hypertensionFilter,
  2: diabetesFilter,
  3: { any: [hypertensionFilter, diabetesFilter] },
}

/** Compares numbers, because the server sends "100.00". Archives without a rate match neither option. */
const filterByCompleteness = (selectedOption: string): OptionalFilter =>
  selectedOption !== NO_FILTER && {
    column: 'compeleteRate',
    isNumber: true,
    operator: selectedOption === '1' ? '=' : '<>',
    values: [100],
  }

/**
 * `as const` keeps the literal names, from which StoredArchiveRow picks its column types. A column
 * added here therefore reaches both the query and the row type.
 */
const LIST_COLUMNS = [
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

/** Servers and versions of the application store the resident's name under different keys. */
const RESIDENT_NAME_KEYS = [
  'residentName',
  'residentname',
  'resident_name',
  'name',
  'realName',
  'personName',
  'userName',
]

type StoredArchiveRow = RowWithForm<Pick<TableRow<'profile'>, (typeof LIST_COLUMNS)[number]>>

/**
 * The order of the keys decides which name wins if several are filled. Blank values are passed
 * over, and a missing record gives undefined.
 */
const findResidentName = (record: StoredRecord = {}) =>
  RESIDENT_NAME_KEYS.map((key) => record[key]).find((name) => !isBlank(name))

/**
 * The name comes from the column, then the form, then the record nested as text in the form's
 * `body`, and finally a placeholder. For example, an empty column with the form {"realName":"赵六"}
 * shows 赵六.
 */
const toListedArchive = ({ form, ...row }: StoredArchiveRow) => ({
  ...row,
  form,
  residentName: String(
    row.residentName || findResidentName(form) || findResidentName(parseRecord(form.body)) || '(姓名缺失)',
  ),
  age: getAnalysisIdCard(row.certNumId, 'age'),
  specClassIcons: getPopulationTags(row.specPopClass),
  missingFields: getMissingProfileFields(form),
})

export type ListedArchive = ReturnType<typeof toListedArchive>

export async function readArchives(
  filters: ArchiveFilters,
  page: Pagination,
): Promise<PagedRows<ListedArchive>> {
  // The form holds only the requested fields, so whatever toListedArchive or the list's tick check
  // reads from it must be named in `formFields`. The Set removes keys that occur in more than one
  // source.
  const { rows, ...counts } = await readListPage<StoredArchiveRow>(
    {
      table: 'profile',
      conditions: combineFilters(
        filterByResident(filters.searchText),
        filterByGrid(filters.divisionId),
        filterByUploadStatus('profile', filters.uploadStatus),
        popClassFilters[filters.specPopClass],
        filterByCompleteness(filters.ziliaoStatus),
      ),
      columns: LIST_COLUMNS,
      formFields: [...new Set([...archiveCompletenessKeys, ...RESIDENT_NAME_KEYS, 'compeleteRate', 'body'])],
      order: ['lastTime'],
    },
    page,
  )
  return { rows: rows.map(toListedArchive), ...counts }
}
