/** What the list of archives asks, and what it shows of each. */
import { getAnalysisIdCard } from '@/common/id-card'
import { isBlank } from '@/common/values'
import type { TableRow } from '@/database/schema'
import { populationTags } from '@/dictionary/population-tags'
import type { Condition } from '@/lists/query/condition'
import { contains } from '@/lists/query/condition'
import { readPage, type WithForm } from '@/lists/query/page-query'
import type { ListPage, PageWindow } from '@/lists/types'
import { ANY, type Asked, allOf, hasUploadStatus, isInGrid, isNamed, options } from '@/lists/usual-filters'
import { archiveCompleteness, getMissingProfileFields } from '@/records/archive'
import { readRecord, type StoredRecord } from '@/records/stored'

export const archiveFilters = {
  searchText: '',
  divisionId: '',
  specPopClass: ANY,
  uploadStatus: ANY,
  ziliaoStatus: ANY,
}
export type ArchiveFilters = typeof archiveFilters

export const specPopClassList = options(
  '人群',
  { value: '1', text: '高血压' },
  { value: '2', text: '糖尿病' },
  { value: '3', text: '高血压或糖尿病' },
)
export const completenessList = options('完整度', { value: '1', text: '完整' }, { value: '2', text: '缺项' })

const HYPERTENSION = contains('specPopClass', '05')
const DIABETES = contains('specPopClass', '06')
const classes: Readonly<Record<string, Condition>> = {
  1: HYPERTENSION,
  2: DIABETES,
  3: { any: [HYPERTENSION, DIABETES] },
}

/** Archives from the server say "100.00". One without a rate is neither complete nor incomplete. */
const isComplete = (chosen: string): Asked =>
  chosen !== ANY && {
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

type StoredRow = WithForm<Pick<TableRow<'profile'>, (typeof COLUMNS)[number]>>

const nameIn = (record: StoredRecord = {}) => NAMES.map((key) => record[key]).find((name) => !isBlank(name))

const toArchiveRow = ({ form, ...row }: StoredRow) => ({
  ...row,
  form,
  residentName: String(row.residentName || nameIn(form) || nameIn(readRecord(form.body)) || '(姓名缺失)'),
  age: getAnalysisIdCard(row.certNumId, 'age'),
  specClassIcons: populationTags(row.specPopClass),
  missingFields: getMissingProfileFields(form),
})

export type ListedArchive = ReturnType<typeof toArchiveRow>

export async function readArchives(
  filters: ArchiveFilters,
  page: PageWindow,
): Promise<ListPage<ListedArchive>> {
  const { rows, ...counts } = await readPage<StoredRow>(
    {
      table: 'profile',
      conditions: allOf(
        isNamed(filters.searchText),
        isInGrid(filters.divisionId),
        hasUploadStatus('profile', filters.uploadStatus),
        classes[filters.specPopClass],
        isComplete(filters.ziliaoStatus),
      ),
      columns: COLUMNS,
      formFields: [...new Set([...archiveCompleteness, ...NAMES, 'compeleteRate', 'body'])],
      order: ['lastTime'],
    },
    page,
  )
  return { rows: rows.map(toArchiveRow), ...counts }
}
