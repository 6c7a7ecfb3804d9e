/** How far the visits of a household's people have got to the server: what its list shows, and what a filter asks. */
import { businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { buildDueVisitCondition } from '@/database/unsent'
import type { FilterCondition } from '@/lists/query/condition'
import { buildOwnersSql } from '@/lists/query/latest'
import { getVisitRecordKind } from '@/visits/kind'
import { routineVisits } from './members/visits'

/** The worst first: what holds for one of its people holds for the household. */
export const VISIT_STATUSES = ['随访-上传失败', '随访-未上传', '随访-已上传'] as const
const NO_VISITS = '随访-无数据'

export type MemberStatus = (typeof VISIT_STATUSES)[number]
export type HouseholdStatus = MemberStatus | typeof NO_VISITS

export const getWorstStatus = (statuses: readonly (MemberStatus | undefined)[]): HouseholdStatus =>
  VISIT_STATUSES.find((status) => statuses.includes(status)) ?? NO_VISITS

/** An index holds these few visits. Only they are looked at more closely. */
const MAY_WAIT = `uploadStatus IS NOT '已上传'`
/** A visit that was refused is one that isn't uploaded, too. */
const REFUSED = `(${MAY_WAIT} AND uploadStatus LIKE '%上传失败%')`
export const UNSENT_CONDITION = `(${MAY_WAIT} AND ifnull(uploadStatus, '') NOT LIKE '%已上传%')`

/** Somebody has made the visit, and nobody has deleted it. */
export const MADE_VISIT_CONDITION = `NOT ${buildDueVisitCondition(businessTables.followUp)} AND ${notDeletedCondition()}`

/** Of every kind and day. */
const visits = (columns: string, which: string, generalColumns = columns) =>
  `SELECT ${columns} FROM followUp WHERE ${which} AND ${MADE_VISIT_CONDITION}
   UNION ALL SELECT ${generalColumns} FROM commonFollowUp WHERE ${which} AND ${MADE_VISIT_CONDITION}`

export interface MemberVisits {
  status: MemberStatus
  /** Why the server refused some, a line each. */
  failures: string[]
}

/** By the column `type`, which general visits lack. */
const kindNames = new Map(routineVisits.map(getVisitRecordKind).map(({ type = 0, name }) => [type, name]))

interface Refusal {
  number: string
  residentName: string | null
  type: number
  reason: string
}

/** By ID number in capital letters. Who was never visited has no entry. */
export async function readMemberVisits(numbers: readonly string[]): Promise<Map<string, MemberVisits>> {
  const bound = [numbers]
  const theirs = buildResidentsCondition()
  const [people, refusals] = await Promise.all([
    sqlModel<{ number: string; refused: 0 | 1; unsent: 0 | 1 }>(
      `SELECT upper(certNumId) AS number, max(${REFUSED}) AS refused, max(${UNSENT_CONDITION}) AS unsent
       FROM (${visits('certNumId, uploadStatus', theirs)}) GROUP BY number`,
      bound,
    ),
    sqlModel<Refusal>(
      visits(
        'upper(certNumId) AS number, residentName, type, reason',
        `${theirs} AND ${REFUSED} AND reason <> ''`,
        'upper(certNumId), residentName, 0, reason',
      ),
      bound,
    ),
  ])
  const linesOf = (number: string) =>
    refusals
      .filter((refusal) => refusal.number === number)
      .map(
        ({ residentName, type, reason }) =>
          `${residentName ?? ''}（${kindNames.get(Number(type)) ?? '慢病随访'}）：${reason}`,
      )
  return new Map(
    people.map(({ number, refused, unsent }) => [
      number,
      { status: VISIT_STATUSES[refused ? 0 : unsent ? 1 : 2], failures: linesOf(number) },
    ]),
  )
}

/** Households with somebody who has such a visit. Few visits wait, so these are found first. */
const withVisits = (which: string) =>
  `familyFile.id IN (SELECT familyId FROM familyMember WHERE certNumId IN (${visits('certNumId', which)}))`

/** Many visits are of few people, so these are found first, too. */
const isVisited = (table: string) =>
  `familyFile.id IN (
    WITH RECURSIVE ${buildOwnersSql(table, 'certNumId')} SELECT familyId FROM owner JOIN familyMember ON certNumId = name
    WHERE EXISTS (SELECT 1 FROM ${table} WHERE ${table}.certNumId = name AND ${MADE_VISIT_CONDITION}))`

const IS_VISITED = `(${isVisited('followUp')} OR ${isVisited('commonFollowUp')})`

const CONDITIONS: Record<HouseholdStatus, string> = {
  '随访-已上传': `NOT ${withVisits(UNSENT_CONDITION)} AND ${IS_VISITED}`,
  '随访-未上传': `${withVisits(UNSENT_CONDITION)} AND NOT ${withVisits(REFUSED)}`,
  '随访-上传失败': withVisits(REFUSED),
  '随访-无数据': `NOT ${IS_VISITED}`,
}

/** In the order in which doctors choose. */
export const householdStatuses = Object.keys(CONDITIONS)

export const filterByVisitStatus = (chosen: readonly string[]): FilterCondition | false => {
  const asked = Object.entries(CONDITIONS).filter(([status]) => chosen.includes(status))
  return asked.length > 0 && { any: asked.map(([, sql]) => ({ sql })) }
}
