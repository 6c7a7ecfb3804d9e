/** Where a kind of visit keeps what it shares with other kinds, and how. */
import { getDoctorList } from '@/config/cache'
import type { OptionItem, OptionListName } from '@/dictionary'
import type { ValueConverter } from '@/forms/map-record'
import type { ImportField } from './fields'

export interface ValueMapping {
  /** All hold the same value. The form shows the first. */
  keys: readonly string[]
  /** The choices whose codes the value is made of. */
  options?: OptionListName | readonly OptionItem[]
  /** Keys that follow from the value. */
  beside?: Record<string, ValueConverter>
  /** The value as most kinds keep it, and back. */
  read?: (value: unknown) => unknown
  write?: (value: unknown) => unknown
}

/** A key; two for a pair of values. */
export type ImportMapping = Partial<Record<ImportField, string | ValueMapping | readonly [string, string]>>

/** Keys that are called the same here as in the list of fields. */
export const mapToSameKeys = <Name extends ImportField>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, name])) as Record<Name, Name>

export const mapCodedValue = (key: string, options: ValueMapping['options']): ValueMapping => ({
  keys: [key],
  options,
})

/** The form shows one key, the server reads another. */
export const mapShownKey = (shown: string, key: string): ValueMapping => ({ keys: [shown, key] })

/** Some visits have only the number, beside which the name of another doctor must not stay. */
export const doctorName: ValueConverter = (number, source) =>
  source.flupDoc || getDoctorList().find(({ doctorNo }) => doctorNo === number)?.name || ''

/** The number says who it is, the name goes along. */
export const doctorMapping: ValueMapping = { keys: ['flupDocId'], beside: { flupDoc: doctorName } }
