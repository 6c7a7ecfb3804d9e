/** Finds the kinds of visits that household members need, and which of them were made this quarter. */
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

/**
 * The kinds of regular visits: hypertension, diabetes, COPD and general. Only these can be opened from a resident's
 * other records (`way`).
 */
export const routineVisitKinds = visitKindNames.filter((kind) => 'way' in recordKinds[kind])

export const getVisitLabel = (kind: VisitKindName): string => recordKinds[kind].short

/** Returns the visit kinds for a resident's diseases, or the general visit if there are none. */
export function getVisitKindsByClass(popClass: unknown): VisitKindName[] {
  const popClassCodes = toText(popClass)
    .split(',')
    .map((code) => code.trim())
  const diseaseVisitKinds = routineVisitKinds.filter((kind) => {
    const { disease } = getVisitRecordKind(kind)
    return disease && popClassCodes.includes(disease.popClass)
  })
  return diseaseVisitKinds.length ? diseaseVisitKinds : ['general']
}

/** Returns false for COPD visits if the server hasn't granted the permission for them. */
export function isVisitAllowed(kind: VisitKindName): boolean {
  const { allowedWith } = getVisitRecordKind(kind)
  return !allowedWith || hasMenuPermission(allowedWith, useAppStore().menuPermission)
}

export function getAllowedVisitKinds(popClass: unknown): VisitKindName[] {
  const allowedKinds = getVisitKindsByClass(popClass).filter(isVisitAllowed)
  return allowedKinds.length ? allowedKinds : ['general']
}

/** Returns undefined if the member still needs the visit this quarter. Missed visits don't count. */
export type GetVisitStatus = (
  member: FamilyMember,
  kind: VisitKindName,
) => '已随访' | '已终止管理' | undefined

export async function loadVisitStatusLookup(members: readonly FamilyMember[]): Promise<GetVisitStatus> {
  const idNumbers = members.flatMap(({ certNumId }) => certNumId || [])
  // Excludes visits without a day. SQLite would sort their empty text after all times.
  const buildHasDateCondition = (tableAlias: string) => `${tableAlias}.followupDate != ''`
  /** Returns the visits of this quarter and the latest visit of each kind, however old it is. */
  const readVisits = (table: 'followUp' | 'commonFollowUp', buildTypeSql: (tableAlias: string) => string) =>
    sqlModel(
      `SELECT certNumId, ${buildTypeSql('made')} AS type, followupDate >= ?2 AS isRecent,
         iif(json_valid(data), data ->> '$.visitEffect', '') AS visitEffect
       FROM ${table} AS made
       WHERE ${buildResidentsCondition()} AND ${notDeletedCondition()} AND ${buildHasDateCondition('made')} AND followupDate >= min(?2, (
         SELECT max(followupDate) FROM ${table} AS latest
         WHERE latest.certNumId = made.certNumId AND ${buildTypeSql('latest')} = ${buildTypeSql('made')}
           AND ${buildHasDateCondition('latest')} AND ${notDeletedCondition('latest')}
       ))
       ORDER BY followupDate DESC`,
      [idNumbers, getQuarterBounds()[0]],
    )
  const [chronicVisits, generalVisits] = idNumbers.length
    ? await Promise.all([
        readVisits('followUp', (tableAlias) => `${tableAlias}.type`),
        readVisits('commonFollowUp', () => '0'),
      ])
    : [[], []]
  return ({ certNumId }, kind) => {
    const { table, type = 0 } = getVisitRecordKind(kind)
    const visits = (table === 'followUp' ? chronicVisits : generalVisits).filter(
      (visit) => visit.type === type && isSameIdNumber(visit.certNumId, certNumId),
    )
    if (String(visits[0]?.visitEffect) === CARE_ENDED_CODE) return '已终止管理'
    return visits.some((visit) => visit.isRecent && wasResidentMet(visit)) ? '已随访' : undefined
  }
}
