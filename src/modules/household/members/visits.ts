/** Which kinds of visits household members need, and which of them were made this quarter. */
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

/** Visit kinds that can be opened from a resident's other records. */
export const routineVisitKinds = visitKindNames.filter((visit) => 'way' in recordKinds[visit])

export const getVisitLabel = (visit: VisitKindName): string => recordKinds[visit].short

/** Returns the visit kinds for a resident's diseases, or the general visit without any of them. */
export function getVisitKindsByClass(popClass: unknown): VisitKindName[] {
  const codes = toText(popClass)
    .split(',')
    .map((code) => code.trim())
  const diseaseVisits = routineVisitKinds.filter((visit) => {
    const { disease } = getVisitRecordKind(visit)
    return disease && codes.includes(disease.popClass)
  })
  return diseaseVisits.length ? diseaseVisits : ['general']
}

/** Visits for chronic lung disease need a permission from the server. */
export function isVisitAllowed(visit: VisitKindName): boolean {
  const { allowedWith } = getVisitRecordKind(visit)
  return !allowedWith || hasMenuPermission(allowedWith, useAppStore().menuPermission)
}

export function getAllowedVisitKinds(popClass: unknown): VisitKindName[] {
  const visits = getVisitKindsByClass(popClass).filter(isVisitAllowed)
  return visits.length ? visits : ['general']
}

/** Returns undefined if the visit still has to be made this quarter, also after a missed visit. */
export type GetVisitStatus = (
  member: FamilyMember,
  visit: VisitKindName,
) => '已随访' | '已终止管理' | undefined

export async function loadVisitStatus(members: readonly FamilyMember[]): Promise<GetVisitStatus> {
  const numbers = members.flatMap(({ certNumId }) => certNumId || [])
  // Excludes visits without a day. SQLite would sort their empty text after all times.
  const buildDatedCondition = (row: string) => `${row}.followupDate != ''`
  /** Returns the visits of this quarter and the latest visit of each kind, however old it is. */
  const readVisits = (table: 'followUp' | 'commonFollowUp', buildTypeSql: (row: string) => string) =>
    sqlModel(
      `SELECT certNumId, ${buildTypeSql('made')} AS type, followupDate >= ?2 AS isRecent,
         iif(json_valid(data), data ->> '$.visitEffect', '') AS visitEffect
       FROM ${table} AS made
       WHERE ${buildResidentsCondition()} AND ${notDeletedCondition()} AND ${buildDatedCondition('made')} AND followupDate >= min(?2, (
         SELECT max(followupDate) FROM ${table} AS latest
         WHERE latest.certNumId = made.certNumId AND ${buildTypeSql('latest')} = ${buildTypeSql('made')}
           AND ${buildDatedCondition('latest')} AND ${notDeletedCondition('latest')}
       ))
       ORDER BY followupDate DESC`,
      [numbers, getQuarterBounds()[0]],
    )
  const [chronic, general] = numbers.length
    ? await Promise.all([
        readVisits('followUp', (row) => `${row}.type`),
        readVisits('commonFollowUp', () => '0'),
      ])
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
