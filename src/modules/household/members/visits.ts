/** Which follow-ups the people of a household need, and who was visited in this quarter. */
import dayjs from 'dayjs'
import { getQuarterRange } from '@/common/dates'
import { text } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { anyCase } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { findPage } from '@/navigation/registry'
import type { FamilyMember } from '@/records/household'
import { DISEASES, type RecordKind, recordKinds } from '@/records/kinds'
import { useAppStore } from '@/store/app'
import { hasMenuPermission } from '@/store/menu'

export const VISITS = ['hypertension', 'diabetes', 'copd', 'general'] as const
export type MemberVisit = (typeof VISITS)[number]

export const visitLabel = (visit: MemberVisit): string =>
  visit === 'general' ? '一般人群' : DISEASES[visit].name

/** By the classes of the population; whoever has none of the diseases is visited in general. */
export function crowdsOf(popClass: unknown): MemberVisit[] {
  const codes = text(popClass)
    .split(',')
    .map((code) => code.trim())
  const found = VISITS.filter((visit) => visit !== 'general' && codes.includes(DISEASES[visit].popClass))
  return found.length ? found : ['general']
}

/** The lung disease is followed by doctors whom the server allows it. */
export const hasCopdPermission = (): boolean =>
  hasMenuPermission(recordKinds.copd.list, useAppStore().menuPermission)

export const mayVisit = (visit: MemberVisit): boolean =>
  visit !== 'copd' || (findPage(recordKinds.copd.page) !== undefined && hasCopdPermission())

export function visitsOf(popClass: unknown): MemberVisit[] {
  const visits = crowdsOf(popClass).filter(mayVisit)
  return visits.length ? visits : ['general']
}

const quarterStart = (): number => {
  const now = dayjs()
  return getQuarterRange(Math.floor(now.month() / 3) + 1, now.year()).startTimestamp
}

const keyOf = (certNumId: unknown, visit: MemberVisit) => `${text(certNumId).toUpperCase()} ${visit}`

/** Answers who was visited for what since the quarter began. An empty ID number names nobody. */
export async function readQuarterVisits(
  members: readonly FamilyMember[],
): Promise<(member: FamilyMember, visit: MemberVisit) => boolean> {
  const numbers = members.flatMap(({ certNumId }) => (certNumId ? anyCase(certNumId) : []))
  const read = (table: 'followUp' | 'commonFollowUp', type: string) =>
    sqlModel<{ certNumId: string; type: number }>(
      `SELECT DISTINCT certNumId, ${type} AS type FROM ${table}
       WHERE certNumId ${IN_LIST} AND followupDate >= ? AND ${notDeletedCondition()}`,
      [numbers, quarterStart()],
    )
  const [chronic, general] = numbers.length
    ? await Promise.all([read('followUp', 'type'), read('commonFollowUp', '0')])
    : [[], []]
  const typeOf = (visit: MemberVisit) => (recordKinds[visit] as RecordKind).type
  const visited = new Set([
    ...chronic.flatMap(({ certNumId, type }) =>
      VISITS.filter((visit) => typeOf(visit) === Number(type)).map((visit) => keyOf(certNumId, visit)),
    ),
    ...general.map(({ certNumId }) => keyOf(certNumId, 'general')),
  ])
  return (member, visit) => Boolean(member.certNumId) && visited.has(keyOf(member.certNumId, visit))
}
