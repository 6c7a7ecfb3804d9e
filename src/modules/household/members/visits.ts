/** Which follow-ups the people of a household need, and who is due for one in this quarter. */
import { isSameIdNumber } from '@/common/id-card'
import { toText } from '@/common/values'
import { sqlModel } from '@/database/connection'
import { buildResidentsCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FamilyMember } from '@/records/household'
import { recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { hasMenuPermission } from '@/store/menu'
import { CARE_ENDED_CODE, wasResidentMet } from '@/visits/form/codes'
import { getVisitRecordKind, type VisitKindName, visitKindNames } from '@/visits/kind'
import { getQuarterBounds } from '@/visits/list/filters'

/** The routine visits, to which a resident's other records lead. */
export const routineVisits = visitKindNames.filter((visit) => 'way' in recordKinds[visit])

export const getVisitLabel = (visit: VisitKindName): string => recordKinds[visit].short

/** By the classes of the population; whoever has none of the diseases is visited in general. */
export function getVisitKindsByClass(popClass: unknown): VisitKindName[] {
  const codes = toText(popClass)
    .split(',')
    .map((code) => code.trim())
  const found = routineVisits.filter((visit) => {
    const { disease } = getVisitRecordKind(visit)
    return disease && codes.includes(disease.popClass)
  })
  return found.length ? found : ['general']
}

/** The lung disease is followed by doctors whom the server allows it. */
export function isVisitAllowed(visit: VisitKindName): boolean {
  const { allowedWith } = getVisitRecordKind(visit)
  return !allowedWith || hasMenuPermission(allowedWith, useAppStore().menuPermission)
}

export function getAllowedVisitKinds(popClass: unknown): VisitKindName[] {
  const visits = getVisitKindsByClass(popClass).filter(isVisitAllowed)
  return visits.length ? visits : ['general']
}

/** Why nobody is due for a visit in this quarter; nothing of somebody who is, also when they were missed. */
export type GetVisitStatus = (
  member: FamilyMember,
  visit: VisitKindName,
) => '已随访' | '已终止管理' | undefined

/** An empty ID number names nobody. */
export async function loadVisitStatus(members: readonly FamilyMember[]): Promise<GetVisitStatus> {
  const numbers = members.flatMap(({ certNumId }) => certNumId || [])
  // An empty text, which visits without a day have, is later than any day.
  const isDated = (row: string) => `${row}.followupDate != ''`
  /** Those of the quarter and the last one, whenever that was. */
  const read = (table: 'followUp' | 'commonFollowUp', typeOf: (row: string) => string) =>
    sqlModel(
      `SELECT certNumId, ${typeOf('made')} AS type, followupDate >= ?2 AS isRecent,
         iif(json_valid(data), data ->> '$.visitEffect', '') AS visitEffect
       FROM ${table} AS made
       WHERE ${buildResidentsCondition()} AND ${notDeletedCondition()} AND ${isDated('made')} AND followupDate >= min(?2, (
         SELECT max(followupDate) FROM ${table} AS latest
         WHERE latest.certNumId = made.certNumId AND ${typeOf('latest')} = ${typeOf('made')}
           AND ${isDated('latest')} AND ${notDeletedCondition('latest')}
       ))
       ORDER BY followupDate DESC`,
      [numbers, getQuarterBounds()[0]],
    )
  const [chronic, general] = numbers.length
    ? await Promise.all([read('followUp', (row) => `${row}.type`), read('commonFollowUp', () => '0')])
    : [[], []]
  return ({ certNumId }, visit) => {
    const { table, type = 0 } = getVisitRecordKind(visit)
    const visits = (table === 'followUp' ? chronic : general).filter(
      (made) => made.type === type && isSameIdNumber(made.certNumId, certNumId),
    )
    if (String(visits[0]?.visitEffect) === CARE_ENDED_CODE) return '已终止管理'
    return visits.some((made) => made.isRecent && wasResidentMet(made)) ? '已随访' : undefined
  }
}
