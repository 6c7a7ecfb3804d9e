/** The rows of the list of households, with what other records say about their people. */

import dayjs from 'dayjs'
import { normalizeIdNumber } from '@/common/id-card'
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { getRelationName } from '@/dictionary/tables/family-relations'
import type { FilterCondition } from '@/lists/query/condition'
import { type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { PagedRows, Pagination } from '@/lists/types'
import {
  combineFilters,
  filterByDays,
  filterByGrid,
  filterByResident,
  NO_FILTER,
} from '@/lists/usual-filters'
import { parseFamilySignMemberText, parseHousehold } from '@/records/household'
import {
  filterByVisitStatus,
  getWorstStatus,
  type HouseholdStatus,
  type MemberStatus,
  readMemberVisits,
} from './visit-status'

const NONE: readonly string[] = []

export const defaultHouseholdFilters = {
  searchText: '',
  divisionId: '',
  uploadStatus: NONE,
  visitStatus: NONE,
  /** "1" ends before the next month begins. */
  renewal: NO_FILTER,
  createDate: NONE,
}

const REFUSED = `familyFile.uploadStatus IS '上传失败'`
const WAITS = buildUnsentCondition(businessTables.familyFile)

/** Also a household that says "已上传" may hold what the server doesn't have yet. */
const HAS_STATUS: Record<string, string> = {
  已上传: `NOT ${WAITS}`,
  未上传: `${WAITS} AND NOT ${REFUSED}`,
  上传失败: REFUSED,
}
export const archiveStatuses = Object.keys(HAS_STATUS)

const statusColumn = `CASE ${Object.entries(HAS_STATUS)
  .map(([status, condition]) => `WHEN ${condition} THEN '${status}'`)
  .join(' ')} END AS uploadStatus`

const nextMonth = () => dayjs().add(1, 'month').startOf('month').valueOf()

function conditionsOf(asked: typeof defaultHouseholdFilters): FilterCondition[] {
  const { searchText, divisionId, uploadStatus, visitStatus, renewal, createDate } = asked
  return combineFilters(
    filterByResident(searchText, 'familyMembers', 'headCertNum'),
    filterByGrid(divisionId),
    uploadStatus.length > 0 && {
      any: uploadStatus.map((status) => ({ sql: HAS_STATUS[status] ?? 'false' })),
    },
    filterByDays('createDate', createDate),
    renewal !== NO_FILTER && {
      column: 'signingTime',
      operator: 'between',
      values: renewal === '1' ? [0, nextMonth()] : [nextMonth() + 1, Number.MAX_SAFE_INTEGER],
    },
    filterByVisitStatus(visitStatus),
  )
}

const OWN_COLUMNS = ['id', 'houseNum', 'familyMembers', 'divisionId', 'createDate'] as const
const FATE_COLUMNS = ['reason', 'syncOrphanRevertedToNotUploadedAt'] as const

type Column = (typeof OWN_COLUMNS)[number] | (typeof FATE_COLUMNS)[number] | 'uploadStatus'
type StoredRow = RowWithForm<
  Pick<TableRow<'familyFile'>, Column> & { residentName: string | null; certNumId: string | null }
>

export interface MemberLine {
  text: string
  status?: MemberStatus
  /** There was an archive, and the doctor has deleted it. */
  isArchiveDeleted: boolean
}

export interface HouseholdRow extends StoredRow {
  /** For the column that most lists have. */
  lastTime: StoredRow['createDate']
  members: MemberLine[]
  visitStatus: HouseholdStatus
  /** Why visits of its people were refused. */
  failures: string[]
}

const membersOf = ({ form }: Pick<StoredRow, 'form'>) => parseHousehold(form)?.familyMemberList ?? []

/** The ID numbers of the head and the members, each once. */
export const extractFamilyCertNumIds = (rows: readonly Pick<StoredRow, 'certNumId' | 'form'>[]): string[] => [
  ...new Set(
    rows
      .flatMap((row) => [row.certNumId, ...membersOf(row).map(({ certNumId }) => certNumId)])
      .map(normalizeIdNumber)
      .filter(Boolean),
  ),
]

async function findDeletedArchives(numbers: readonly string[]): Promise<Set<string>> {
  const rows = await sqlModel<{ number: string }>(
    `SELECT upper(certNumId) AS number FROM profile WHERE ${buildResidentsCondition()}
     GROUP BY number HAVING NOT max(${notDeletedCondition()})`,
    [numbers],
  )
  return new Set(rows.map(({ number }) => number))
}

/** The names in the order of the column, each with its ID number. Two people of one name keep their own. */
function namedMembers(row: StoredRow): { text: string; number: string }[] {
  const known = [...membersOf(row), { residentName: row.residentName ?? '', certNumId: row.certNumId ?? '' }]
  return parseFamilySignMemberText(row.familyMembers).map(({ residentName, relationshipCode }) => {
    const position = known.findIndex((member) => String(member.residentName ?? '').trim() === residentName)
    const [member] = position < 0 ? [] : known.splice(position, 1)
    return {
      text: `${residentName} - ${getRelationName(relationshipCode)}`,
      number: normalizeIdNumber(member?.certNumId),
    }
  })
}

export async function readHouseholds(
  asked: typeof defaultHouseholdFilters,
  window: Pagination,
): Promise<PagedRows<HouseholdRow>> {
  const page = await readListPage<StoredRow>(
    {
      conditions: conditionsOf(asked),
      table: 'familyFile',
      columns: [
        ...OWN_COLUMNS,
        ...FATE_COLUMNS,
        statusColumn,
        'headResidentName AS residentName',
        'headCertNum AS certNumId',
      ],
      formFields: ['familyMemberList', 'contractFormList'],
      order: ['createDate'],
    },
    window,
  )
  const numbers = extractFamilyCertNumIds(page.rows)
  const [visits, deleted] = await Promise.all([readMemberVisits(numbers), findDeletedArchives(numbers)])
  const rows = page.rows.map((row): HouseholdRow => {
    const own = extractFamilyCertNumIds([row]).map((number) => visits.get(number))
    return {
      ...row,
      lastTime: row.createDate,
      members: namedMembers(row).map(({ text, number }) => ({
        text,
        status: visits.get(number)?.status,
        isArchiveDeleted: deleted.has(number),
      })),
      visitStatus: getWorstStatus(own.map((one) => one?.status)),
      failures: own.flatMap((one) => one?.failures ?? []),
    }
  })
  return { ...page, rows }
}
