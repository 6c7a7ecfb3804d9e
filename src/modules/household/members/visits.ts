/** Which follow-ups the people of a household need, and who was visited in this quarter. */
import { idNumberKey } from '@/common/id-card'
import { text } from '@/common/values'
import { sqlModel } from '@/database/connection'
import { ofResidents } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FamilyMember } from '@/records/household'
import { recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { hasMenuPermission } from '@/store/menu'
import { type VisitName, visitNames, visitSource } from '@/visits/kind'
import { getQuarterBounds } from '@/visits/list/filters'

/** The routine visits, to which a resident's other records lead. */
export const routineVisits = visitNames.filter((visit) => 'way' in recordKinds[visit])

export const visitLabel = (visit: VisitName): string => recordKinds[visit].short

/** By the classes of the population; whoever has none of the diseases is visited in general. */
export function crowdsOf(popClass: unknown): VisitName[] {
  const codes = text(popClass)
    .split(',')
    .map((code) => code.trim())
  const found = routineVisits.filter((visit) => {
    const { disease } = visitSource(visit)
    return disease && codes.includes(disease.popClass)
  })
  return found.length ? found : ['general']
}

/** The lung disease is followed by doctors whom the server allows it. */
export function mayVisit(visit: VisitName): boolean {
  const { allowedWith } = visitSource(visit)
  return !allowedWith || hasMenuPermission(allowedWith, useAppStore().menuPermission)
}

export function visitsOf(popClass: unknown): VisitName[] {
  const visits = crowdsOf(popClass).filter(mayVisit)
  return visits.length ? visits : ['general']
}

const keyOf = (certNumId: unknown, visit: VisitName) => `${idNumberKey(certNumId)} ${visit}`

/** Answers who was visited for what since the quarter began. An empty ID number names nobody. */
export async function readQuarterVisits(
  members: readonly FamilyMember[],
): Promise<(member: FamilyMember, visit: VisitName) => boolean> {
  const numbers = members.flatMap(({ certNumId }) => certNumId || [])
  const read = (table: 'followUp' | 'commonFollowUp', type: string) =>
    sqlModel<{ certNumId: string; type: number }>(
      `SELECT DISTINCT certNumId, ${type} AS type FROM ${table}
       WHERE ${ofResidents()} AND followupDate >= ? AND ${notDeletedCondition()}`,
      [numbers, getQuarterBounds()[0]],
    )
  const [chronic, general] = numbers.length
    ? await Promise.all([read('followUp', 'type'), read('commonFollowUp', '0')])
    : [[], []]
  const visited = new Set(
    [...chronic, ...general].flatMap(({ certNumId, type }) => {
      const visit = routineVisits.find((one) => (visitSource(one).type ?? 0) === Number(type))
      return visit ? keyOf(certNumId, visit) : []
    }),
  )
  return (member, visit) => Boolean(member.certNumId) && visited.has(keyOf(member.certNumId, visit))
}
