/** Reads the rows of the household list, with the members' visit status and whether their archives were deleted. */

import dayjs from 'dayjs'
import { normalizeIdNumber } from '@/common/id-card'
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { getRelationName } from '@/dictionary/tables/family-relations'
import {
  combineFilters,
  filterByDays,
  filterByGrid,
  filterByResident,
  NO_FILTER,
} from '@/lists/common-filters'
import type { FilterCondition } from '@/lists/query/condition'
import { type RowWithForm, readListPage } from '@/lists/query/page-query'
import type { PagedRows, Pagination } from '@/lists/types'
import { parseFamilySignMemberText, parseHousehold } from '@/records/household'
import {
  filterByVisitStatus,
  getWorstVisitStatus,
  type HouseholdVisitStatus,
  type MemberVisitStatus,
  readMemberVisits,
} from './visit-status'

/**
 * The annotation is needed because the type of the filters is inferred from the defaults: a bare
 * `[]` would become `never[]` and accept no status.
 */
const NO_SELECTION: readonly string[] = []

export const defaultHouseholdFilters = {
  searchText: '',
  divisionId: '',
  uploadStatus: NO_SELECTION,
  visitStatus: NO_SELECTION,
  /** "1" finds households whose contract ends this month or earlier, and those without a contract. */
  renewal: NO_FILTER,
  createDate: NO_SELECTION,
}

/**
 * `IS` gives false for a null status, where `=` would give null. `NOT` null is null again, so a
 * household without a status would then drop out of "未上传".
 */
const REFUSED_CONDITION = `familyFile.uploadStatus IS '上传失败'`
const UNSENT_CONDITION = buildUnsentCondition(businessTables.familyFile)

/** Conditions for each status. The column alone isn't enough: it can contain "已上传" although changes are unsent. */
const UPLOAD_STATUS_CONDITIONS: Record<string, string> = {
  已上传: `NOT ${UNSENT_CONDITION}`,
  未上传: `${UNSENT_CONDITION} AND NOT ${REFUSED_CONDITION}`,
  上传失败: REFUSED_CONDITION,
}
/**
 * The keys serve as the filter's options, the values it looks up and the statuses in the rows, so
 * a renamed key changes all three.
 */
export const uploadStatusNames = Object.keys(UPLOAD_STATUS_CONDITIONS)

/**
 * Built from the same conditions as the filter, so a row shows the status it was found by. The
 * alias takes the name of the stored column, which is therefore not selected itself. The first
 * matching branch decides.
 */
const UPLOAD_STATUS_SQL = `CASE ${Object.entries(UPLOAD_STATUS_CONDITIONS)
  .map(([status, condition]) => `WHEN ${condition} THEN '${status}'`)
  .join(' ')} END AS uploadStatus`

/**
 * Returns local midnight on the first of next month, in milliseconds. dayjs shortens the day when
 * the next month lacks it: 31 January becomes the last day of February, then 1 February, so March
 * is never reached.
 */
const getNextMonthStart = () => dayjs().add(1, 'month').startOf('month').valueOf()

function buildFilterConditions(filters: typeof defaultHouseholdFilters): FilterCondition[] {
  const { searchText, divisionId, uploadStatus, visitStatus, renewal, createDate } = filters
  // Filters that aren't set pass `false` here instead of a condition. Several upload statuses are
  // alternatives, and a status without a condition becomes the SQL `false`, so it finds nothing
  // rather than lifting the filter. The second renewal range starts one millisecond after the end
  // of the first, so no household is in both.
  return combineFilters(
    filterByResident(searchText, 'familyMembers', 'headCertNum'),
    filterByGrid(divisionId),
    uploadStatus.length > 0 && {
      any: uploadStatus.map((status) => ({ sql: UPLOAD_STATUS_CONDITIONS[status] ?? 'false' })),
    },
    filterByDays('createDate', createDate),
    renewal !== NO_FILTER && {
      column: 'signingTime',
      operator: 'between',
      values: renewal === '1' ? [0, getNextMonthStart()] : [getNextMonthStart() + 1, Number.MAX_SAFE_INTEGER],
    },
    filterByVisitStatus(visitStatus),
  )
}

/**
 * `as const` lets the row type be derived from these lists, so a column added here is both read
 * and typed.
 */
const HOUSEHOLD_COLUMNS = ['id', 'houseNum', 'familyMembers', 'divisionId', 'createDate'] as const
const UPLOAD_COLUMNS = ['reason', 'syncOrphanRevertedToNotUploadedAt'] as const

/**
 * `uploadStatus` is added by name because it is selected as an SQL expression and is in neither
 * list.
 */
type SelectedColumn = (typeof HOUSEHOLD_COLUMNS)[number] | (typeof UPLOAD_COLUMNS)[number] | 'uploadStatus'
type StoredHouseholdRow = RowWithForm<
  Pick<TableRow<'familyFile'>, SelectedColumn> & { residentName: string | null; certNumId: string | null }
>

export interface MemberSummary {
  text: string
  status?: MemberVisitStatus
  /** Also false if the member never had an archive. */
  isArchiveDeleted: boolean
}

export interface HouseholdRow extends StoredHouseholdRow {
  /** The time of the last save, for `SavedTimeCell`. Households have it in the column `createDate`. */
  lastTime: StoredHouseholdRow['createDate']
  /**
   * Taken from the text in `familyMembers`, whereas `visitStatus` and `failures` use the ID
   * numbers of the head and the form. A member who is missing from the text can therefore still
   * affect the household's status.
   */
  members: MemberSummary[]
  visitStatus: HouseholdVisitStatus
  /** One line for each refused visit of a member, with the reason. */
  failures: string[]
}

/**
 * A form that can't be parsed gives an empty list, so callers go on with the head's columns alone.
 */
const getMembers = ({ form }: Pick<StoredHouseholdRow, 'form'>) =>
  parseHousehold(form)?.familyMemberList ?? []

/** Returns the ID numbers of the heads and members, without duplicates. */
export const extractFamilyCertNumIds = (
  rows: readonly Pick<StoredHouseholdRow, 'certNumId' | 'form'>[],
): string[] => [
  ...new Set(
    rows
      .flatMap((row) => [row.certNumId, ...getMembers(row).map(({ certNumId }) => certNumId)])
      .map(normalizeIdNumber)
      .filter(Boolean),
  ),
]

/**
 * One ID number can have several archives. `max` is 1 as soon as one of them isn't deleted, so a
 * number is returned only if all its archives are deleted: a deleted and an active row give max(0,
 * 1) = 1, and `NOT` drops the group. Numbers without an archive form no group. `upper` puts "11x"
 * and "11X" into the same group.
 */
async function findIdNumbersWithDeletedArchive(idNumbers: readonly string[]): Promise<Set<string>> {
  const rows = await sqlModel<{ number: string }>(
    `SELECT upper(certNumId) AS number FROM profile WHERE ${buildResidentsCondition()}
     GROUP BY number HAVING NOT max(${notDeletedCondition()})`,
    [idNumbers],
  )
  // The numbers are in upper case here, and are looked up with the result of `normalizeIdNumber`.
  return new Set(rows.map(({ number }) => number))
}

/**
 * Returns the members in the order of the column `familyMembers`. Finds their ID numbers by name, and uses each number
 * only once, because members can share a name.
 */
function getListedMembers(row: StoredHouseholdRow): { text: string; number: string }[] {
  // The head from the columns comes last, as a fallback for a form that is unreadable or lacks
  // them. If the form has the head, that entry is matched first.
  const unmatchedMembers = [
    ...getMembers(row),
    { residentName: row.residentName ?? '', certNumId: row.certNumId ?? '' },
  ]
  return parseFamilySignMemberText(row.familyMembers).map(({ residentName, relationshipCode }) => {
    // Takes the first unused member of that name. With 10 and 11X both called 李梅, the first 李梅 in
    // the text gets 10 and the second 11X, so both lists must have namesakes in the same order.
    const position = unmatchedMembers.findIndex(
      (member) => String(member.residentName ?? '').trim() === residentName,
    )
    // Without the check, `splice(-1, 1)` would remove the last entry and give this person someone
    // else's ID number. A name without a match stays in the list.
    const [member] = position < 0 ? [] : unmatchedMembers.splice(position, 1)
    return {
      text: `${residentName} - ${getRelationName(relationshipCode)}`,
      number: normalizeIdNumber(member?.certNumId),
    }
  })
}

/**
 * Reads one page of households first, then the visits and archives for all ID numbers on it, and
 * finally joins them in memory. This takes one lookup of each kind per page instead of one per
 * household.
 */
export async function readHouseholds(
  filters: typeof defaultHouseholdFilters,
  pagination: Pagination,
): Promise<PagedRows<HouseholdRow>> {
  const page = await readListPage<StoredHouseholdRow>(
    {
      conditions: buildFilterConditions(filters),
      table: 'familyFile',
      columns: [
        ...HOUSEHOLD_COLUMNS,
        ...UPLOAD_COLUMNS,
        UPLOAD_STATUS_SQL,
        'headResidentName AS residentName',
        'headCertNum AS certNumId',
      ],
      formFields: ['familyMemberList', 'contractFormList'],
      order: ['createDate'],
    },
    pagination,
  )
  const idNumbers = extractFamilyCertNumIds(page.rows)
  // Neither lookup needs the other's result, so they run together. If one fails, the whole call
  // fails.
  const [visitsByIdNumber, numbersWithDeletedArchive] = await Promise.all([
    readMemberVisits(idNumbers),
    findIdNumbersWithDeletedArchive(idNumbers),
  ])
  const rows = page.rows.map((row): HouseholdRow => {
    // The same function that collected the numbers for the page is used for the single row, so the
    // keys match those of the lookup. Numbers without visits give `undefined`. As duplicates are
    // removed, the head's failures aren't listed twice when the form contains the head too.
    const memberVisits = extractFamilyCertNumIds([row]).map((number) => visitsByIdNumber.get(number))
    return {
      ...row,
      lastTime: row.createDate,
      members: getListedMembers(row).map(({ text, number }) => ({
        text,
        status: visitsByIdNumber.get(number)?.status,
        isArchiveDeleted: numbersWithDeletedArchive.has(number),
      })),
      visitStatus: getWorstVisitStatus(memberVisits.map((visits) => visits?.status)),
      failures: memberVisits.flatMap((visits) => visits?.failures ?? []),
    }
  })
  return { ...page, rows }
}
