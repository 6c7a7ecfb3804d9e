/** How well somebody manages alone: a level for each of five activities, and one for their scores together. */

import type { SelfCareRow } from '@/dictionary/tables/self-care'
import type { FormRecord } from '@/forms/types'

export const levels = [
  { code: '1', from: 0, name: '可自理(0-3分)' },
  { code: '2', from: 4, name: '轻度依赖(4-8分)' },
  { code: '3', from: 9, name: '中度依赖(9-18分)' },
  { code: '4', from: 19, name: '不自理(19分及以上)' },
] as const

const ACTIVITIES = ['eating', 'wash', 'dress', 'toilet', 'activity'] as const
const section = 'oldElderData'

export const levelName = (code: unknown): string =>
  levels.find((level) => level.code === String(code))?.name ?? levels[0].name

/** The values of the levels that were chosen, an activity each; the first ones before the first assessment. */
export const chosenLevels = (record: FormRecord, rows: readonly SelfCareRow[]): string[] =>
  rows.map(([, ...cells], index) => {
    const known = record[`${section}.id`] ? String(record[`${section}.${ACTIVITIES[index]}Result`]) : ''
    return cells.find(({ value }) => value === known)?.value ?? cells[0]!.value
  })

const scoresOf = (chosen: readonly string[], rows: readonly SelfCareRow[]) =>
  rows.map(([, ...cells], index) => cells.find(({ value }) => value === chosen[index])?.rate ?? 0)

export const totalOf = (chosen: readonly string[], rows: readonly SelfCareRow[]): number =>
  scoresOf(chosen, rows).reduce((sum, score) => sum + score, 0)

/** What the record holds of an assessment. */
export function assessed(
  record: FormRecord,
  chosen: readonly string[],
  rows: readonly SelfCareRow[],
): FormRecord {
  const total = totalOf(chosen, rows)
  const scores = scoresOf(chosen, rows)
  return {
    ...Object.fromEntries(
      ACTIVITIES.flatMap((activity, index) => [
        [`${section}.${activity}Result`, chosen[index]],
        [`${section}.${activity}Score`, scores[index]],
      ]),
    ),
    [`${section}.totolScore`]: total,
    [`${section}.totalResult`]: levels.findLast(({ from }) => total >= from)!.code,
    [`${section}.id`]: record[`${section}.id`] || String(Date.now()),
  }
}
