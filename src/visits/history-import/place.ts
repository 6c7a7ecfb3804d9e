/** Where a kind of visit keeps what it shares with other kinds, and how. */
import { getDoctorList } from '@/config/cache'
import type { OptionItem, OptionListName } from '@/dictionary'
import type { Convert } from '@/forms/map-record'
import type { ImportField } from './fields'

export interface Place {
  /** All hold the same value. The form shows the first. */
  keys: readonly string[]
  /** The choices whose codes the value is made of. */
  options?: OptionListName | readonly OptionItem[]
  /** Keys that follow from the value. */
  beside?: Record<string, Convert>
  /** The value as most kinds keep it, and back. */
  read?: (value: unknown) => unknown
  write?: (value: unknown) => unknown
}

/** A key; two for a pair of values. */
export type Places = Partial<Record<ImportField, string | Place | readonly [string, string]>>

/** Keys that are called the same here as in the list of fields. */
export const sameKeys = <Name extends ImportField>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, name])) as Record<Name, Name>

export const codes = (key: string, options: Place['options']): Place => ({ keys: [key], options })

/** The form shows one key, the server reads another. */
export const shownAs = (shown: string, key: string): Place => ({ keys: [shown, key] })

/** Some visits have only the number, beside which the name of another doctor must not stay. */
export const doctorName: Convert = (number, source) =>
  source.flupDoc || getDoctorList().find(({ doctorNo }) => doctorNo === number)?.name || ''

/** The number says who it is, the name goes along. */
export const doctor: Place = { keys: ['flupDocId'], beside: { flupDoc: doctorName } }
