/** Translates a visit of one kind into the keys of another, and keeps from when each value is. */
import type { SetOptions } from '@/config/types'
import { type Carried, carryOver, layOver, natureOf } from '@/forms/natures'
import type { FormRecord, Origins } from '@/forms/types'
import type { PageQuery } from '@/platform'
import { readRecord } from '@/records/stored'
import { REFERRAL, whyMissed } from '../form/codes'
import { transferAll } from '../history-import/transfer'
import { importSource } from '../import-sources'
import type { VisitKind, VisitName } from '../kind'

/** What was measured goes along between visits of any two kinds. */
async function measuredIn(
  visit: FormRecord,
  { form, name }: VisitKind,
  from?: VisitName,
): Promise<FormRecord> {
  if (!from) return {}
  // That a disease is under control says nothing about another one.
  const [there, { followupClass, ...here }] = await Promise.all([importSource(from), importSource(name)])
  const values = Object.entries(transferAll(visit, there, here))
  return Object.fromEntries(values.filter(([key]) => natureOf(form, key) === 'measured'))
}

/** `query` brings the visit, its kind, and what of it wasn't measured there but came along from an earlier day. */
export async function convertVisit(
  kind: VisitKind,
  query: PageQuery,
  settings: SetOptions,
  { from, to }: { from: string; to: string },
): Promise<Carried> {
  const visit = { ...readRecord(query.data) }
  // Who was missed or referred then may well be met on another day, and stay at home.
  if (from !== to) for (const key of [...whyMissed(visit), ...REFERRAL]) delete visit[key]
  const origins = (query.origins ?? {}) as Origins
  const { residentName = '', certNumId = '', type } = visit
  const days = new Set([...Object.values(origins).map(({ day }) => day), undefined])
  const parts = [...days].map(async (day) => {
    const values = Object.entries(visit).filter(([key]) => origins[key]?.day === day)
    const part = { ...Object.fromEntries(values), type }
    const measured = await measuredIn(part, kind, query.kind as VisitName | undefined)
    return carryOver(kind.form, { ...measured, ...kind.convert?.(part, settings) }, day ?? from, to)
  })
  return (await Promise.all(parts)).reduce(layOver, { record: { residentName, certNumId }, origins: {} })
}
