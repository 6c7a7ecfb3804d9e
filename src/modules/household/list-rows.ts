/** The rows of the list of households, with what other records say about their people. */

import dayjs from 'dayjs'
import { idNumberKey } from '@/common/id-card'
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { ofResidents } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { isUnsent } from '@/database/unsent'
import { relationName } from '@/dictionary/tables/family-relations'
import type { Condition } from '@/lists/query/condition'
import { readPage, type WithForm } from '@/lists/query/page-query'
import type { ListPage, PageWindow } from '@/lists/types'
import { ANY, allOf, isInGrid, isNamed, isWithin } from '@/lists/usual-filters'
import { parseFamilySignMemberText, readHousehold } from '@/records/household'
import {
  type HouseholdStatus,
  hasHouseholdStatus,
  type MemberStatus,
  readMemberVisits,
  worstOf,
} from './visit-status'

const NONE: readonly string[] = []

export const householdFilters = {
  searchText: '',
  divisionId: '',
  uploadStatus: NONE,
  visitStatus: NONE,
  /** "1" ends before the next month begins. */
  renewal: ANY,
  createDate: NONE,
}

const REFUSED = `familyFile.uploadStatus IS '上传失败'`
const WAITS = isUnsent(businessTables.familyFile)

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

function conditionsOf(asked: typeof householdFilters): Condition[] {
  const { searchText, divisionId, uploadStatus, visitStatus, renewal, createDate } = asked
  return allOf(
    isNamed(searchText, 'familyMembers', 'headCertNum'),
    isInGrid(divisionId),
    uploadStatus.length > 0 && {
      any: uploadStatus.map((status) => ({ sql: HAS_STATUS[status] ?? 'false' })),
    },
    isWithin('createDate', createDate),
    renewal !== ANY && {
      column: 'signingTime',
      operator: 'between',
      values: renewal === '1' ? [0, nextMonth()] : [nextMonth() + 1, Number.MAX_SAFE_INTEGER],
    },
    hasHouseholdStatus(visitStatus),
  )
}

const OWN_COLUMNS = ['id', 'houseNum', 'familyMembers', 'divisionId', 'createDate'] as const
const FATE_COLUMNS = ['reason', 'syncOrphanRevertedToNotUploadedAt'] as const

type Column = (typeof OWN_COLUMNS)[number] | (typeof FATE_COLUMNS)[number] | 'uploadStatus'
type StoredRow = WithForm<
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

const membersOf = ({ form }: Pick<StoredRow, 'form'>) => readHousehold(form)?.familyMemberList ?? []

/** The ID numbers of the head and the members, each once. */
export const extractFamilyCertNumIds = (rows: readonly Pick<StoredRow, 'certNumId' | 'form'>[]): string[] => [
  ...new Set(
    rows
      .flatMap((row) => [row.certNumId, ...membersOf(row).map(({ certNumId }) => certNumId)])
      .map(idNumberKey)
      .filter(Boolean),
  ),
]

async function findDeletedArchives(numbers: readonly string[]): Promise<Set<string>> {
  const rows = await sqlModel<{ number: string }>(
    `SELECT upper(certNumId) AS number FROM profile WHERE ${ofResidents()}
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
      text: `${residentName} - ${relationName(relationshipCode)}`,
      number: idNumberKey(member?.certNumId),
    }
  })
}

export async function readHouseholds(
  asked: typeof householdFilters,
  window: PageWindow,
): Promise<ListPage<HouseholdRow>> {
  const page = await readPage<StoredRow>(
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
      visitStatus: worstOf(own.map((one) => one?.status)),
      failures: own.flatMap((one) => one?.failures ?? []),
    }
  })
  return { ...page, rows }
}
