/** What of one record another one begins with, and how old it is then. */
import dayjs from 'dayjs'
import { isEmptyFor } from '@/common/emptiness'
import { type Form, type FormRecord, type FormTable, fieldWith, type Nature, type Origins } from './types'

export function natureOf(table: FormTable, key: string): Nature {
  const { card, field } = fieldWith(table, key) ?? {}
  if (field?.kind === 'photo' || field?.kind === 'signature') return 'own'
  const ofValue = field?.kind === 'pair' ? field.natures?.[field.keys.indexOf(key)] : undefined
  return ofValue ?? field?.nature ?? card?.nature ?? 'lasting'
}

/** "12月20日"; with the year when that day isn't within the last twelve months. */
function sayDay(day: string, now: string): string {
  const date = dayjs(day)
  if (!day || !date.isValid()) return ''
  return date.format(date.add(1, 'year').isAfter(now) ? 'M月D日' : 'YYYY年M月D日')
}

export interface Carried {
  record: FormRecord
  origins: Origins
}

/** Hands the values of one day, in the keys of this form, on to a record of another day. */
export function carryOver(table: FormTable, source: FormRecord, from: string, to: string): Carried {
  const values = Object.entries(source).filter(([key]) => natureOf(table, key) !== 'own')
  const older = from === to ? [] : values.filter(([, value]) => !isEmptyFor.required(value))
  const text = sayDay(from, to)
  return {
    record: Object.fromEntries(values),
    origins: Object.fromEntries(
      older.map(([key]) => [key, { text: natureOf(table, key) === 'measured' ? text : '', day: from }]),
    ),
  }
}

/** Fills in what follows from other values of the form, and is as old as they are. */
export function fillFrom(form: Form, sources: readonly string[], values: FormRecord): void {
  const origin = sources.map((key) => form.origins[key]).find((one) => one?.text && one.day !== undefined)
  const origins = origin && Object.fromEntries(Object.keys(values).map((key) => [key, origin]))
  form.fill(values, origins)
}
