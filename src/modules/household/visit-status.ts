/** The upload status of the visits of a household's members, for the household list and its filter. */
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition } from '@/database/unsent'
import type { FilterCondition } from '@/lists/query/condition'
import { buildRecordOwnersSql } from '@/lists/query/latest-records'
import { getVisitRecordKind } from '@/visits/kind'
import { routineVisitKinds } from './members/visits'

/** The worst status first. A household has the worst status of its members. */
export const MEMBER_VISIT_STATUSES = ['随访-上传失败', '随访-未上传', '随访-已上传'] as const
const NO_VISITS_STATUS = '随访-无数据'

export type MemberVisitStatus = (typeof MEMBER_VISIT_STATUSES)[number]
export type HouseholdVisitStatus = MemberVisitStatus | typeof NO_VISITS_STATUS

export const getWorstVisitStatus = (
  statuses: readonly (MemberVisitStatus | undefined)[],
): HouseholdVisitStatus =>
  MEMBER_VISIT_STATUSES.find((status) => statuses.includes(status)) ?? NO_VISITS_STATUS

/** Must match the condition of the index `…_waiting`, so that SQLite reads only the few visits that aren't uploaded. */
const NOT_UPLOADED_VISIT_CONDITION = `uploadStatus IS NOT '已上传'`
/** Refused visits also meet `UNSENT_VISIT_CONDITION`. */
const REFUSED_VISIT_CONDITION = `(${NOT_UPLOADED_VISIT_CONDITION} AND uploadStatus LIKE '%上传失败%')`
export const UNSENT_VISIT_CONDITION = `(${NOT_UPLOADED_VISIT_CONDITION} AND ifnull(uploadStatus, '') NOT LIKE '%已上传%')`

/** Excludes due visits, which nobody has made yet, and deleted ones. */
export const MADE_VISIT_CONDITION = `NOT ${buildDueVisitCondition(businessTables.followUp)} AND ${notDeletedCondition()}`

/** Selects from both tables of visits. `generalColumns` are the columns of the table for general visits. */
const buildVisitsSql = (columns: string, condition: string, generalColumns = columns) =>
  `SELECT ${columns} FROM followUp WHERE ${condition} AND ${MADE_VISIT_CONDITION}
   UNION ALL SELECT ${generalColumns} FROM commonFollowUp WHERE ${condition} AND ${MADE_VISIT_CONDITION}`

export interface MemberVisits {
  status: MemberVisitStatus
  /** One line for each refused visit, with the reason. */
  failures: string[]
}

/** General visits have no column `type`, and count as type 0. */
const visitNamesByType = new Map(
  routineVisitKinds.map(getVisitRecordKind).map(({ type = 0, name }) => [type, name]),
)

interface RefusedVisit {
  number: string
  residentName: string | null
  type: number
  reason: string
}

/** The keys of the returned map are ID numbers in upper case. Residents without visits have no entry. */
export async function readMemberVisits(idNumbers: readonly string[]): Promise<Map<string, MemberVisits>> {
  const sqlParams = [idNumbers]
  const membersCondition = buildResidentsCondition()
  const [statusRows, refusedVisits] = await Promise.all([
    sqlModel<{ number: string; refused: 0 | 1; unsent: 0 | 1 }>(
      `SELECT upper(certNumId) AS number, max(${REFUSED_VISIT_CONDITION}) AS refused, max(${UNSENT_VISIT_CONDITION}) AS unsent
       FROM (${buildVisitsSql('certNumId, uploadStatus', membersCondition)}) GROUP BY number`,
      sqlParams,
    ),
    sqlModel<RefusedVisit>(
      buildVisitsSql(
        'upper(certNumId) AS number, residentName, type, reason',
        `${membersCondition} AND ${REFUSED_VISIT_CONDITION} AND reason <> ''`,
        'upper(certNumId), residentName, 0, reason',
      ),
      sqlParams,
    ),
  ])
  const getVisitFailures = (number: string) =>
    refusedVisits
      .filter((visit) => visit.number === number)
      .map(
        ({ residentName, type, reason }) =>
          `${residentName ?? ''}（${visitNamesByType.get(Number(type)) ?? '慢病随访'}）：${reason}`,
      )
  return new Map(
    statusRows.map(({ number, refused, unsent }) => [
      number,
      { status: MEMBER_VISIT_STATUSES[refused ? 0 : unsent ? 1 : 2], failures: getVisitFailures(number) },
    ]),
  )
}

/** Finds households with a member whose visit meets the condition. Starts with the visits, because few are unsent. */
const buildMemberVisitCondition = (condition: string) =>
  `familyFile.id IN (SELECT familyId FROM familyMember WHERE certNumId IN (${buildVisitsSql('certNumId', condition)}))`

/** Finds households with a visited member. Starts with the residents, who are fewer than their visits. */
const buildVisitedMemberCondition = (table: string) =>
  `familyFile.id IN (
    WITH RECURSIVE ${buildRecordOwnersSql(table, 'certNumId')} SELECT familyId FROM owner JOIN familyMember ON certNumId = name
    WHERE EXISTS (SELECT 1 FROM ${table} WHERE ${table}.certNumId = name AND ${MADE_VISIT_CONDITION}))`

const VISITED_MEMBER_CONDITION = `(${buildVisitedMemberCondition('followUp')} OR ${buildVisitedMemberCondition('commonFollowUp')})`

const VISIT_STATUS_CONDITIONS: Record<HouseholdVisitStatus, string> = {
  '随访-已上传': `NOT ${buildMemberVisitCondition(UNSENT_VISIT_CONDITION)} AND ${VISITED_MEMBER_CONDITION}`,
  '随访-未上传': `${buildMemberVisitCondition(UNSENT_VISIT_CONDITION)} AND NOT ${buildMemberVisitCondition(REFUSED_VISIT_CONDITION)}`,
  '随访-上传失败': buildMemberVisitCondition(REFUSED_VISIT_CONDITION),
  '随访-无数据': `NOT ${VISITED_MEMBER_CONDITION}`,
}

/** In the order in which the filter offers them. */
export const householdVisitStatuses = Object.keys(VISIT_STATUS_CONDITIONS)

export const filterByVisitStatus = (selectedStatuses: readonly string[]): FilterCondition | false => {
  const selectedConditions = Object.entries(VISIT_STATUS_CONDITIONS).filter(([status]) =>
    selectedStatuses.includes(status),
  )
  return selectedConditions.length > 0 && { any: selectedConditions.map(([, sql]) => ({ sql })) }
}
