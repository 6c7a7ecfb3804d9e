/** Maps the values that all kinds of visits share to the keys of one kind. */
import { getDoctorList } from '@/config/cache'
import type { OptionItem, OptionListName } from '@/dictionary'
import type { ValueConverter } from '@/forms/map-record'
import type { ImportField } from './fields'

export interface SharedValueMapping {
  /** All keys hold the same value. The form shows the first one. */
  keys: readonly string[]
  /** The option list that the value's codes are from. */
  options?: OptionListName | readonly OptionItem[]
  /** Further keys, with functions that return their values. */
  beside?: Record<string, ValueConverter>
  /** Convert the value to the format that most kinds store, and back. */
  read?: (value: unknown) => unknown
  write?: (value: unknown) => unknown
}

/** The keys of one kind of visit for the values that all kinds share. A pair of values has two keys. */
export type ImportMapping = Partial<
  Record<ImportField, string | SharedValueMapping | readonly [string, string]>
>

export const mapToSameKeys = <Name extends ImportField>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, name])) as Record<Name, Name>

export const createCodedValueMapping = (
  key: string,
  options: SharedValueMapping['options'],
): SharedValueMapping => ({
  keys: [key],
  options,
})

/** Maps a value that the form shows under one key, and the server reads under another. */
export const createShownKeyMapping = (shownKey: string, otherKey: string): SharedValueMapping => ({
  keys: [shownKey, otherKey],
})

/** Returns the name that belongs to a doctor's number. Some visits store only the number. */
export const findDoctorName: ValueConverter = (doctorNumber, source) =>
  source.flupDoc || getDoctorList().find(({ doctorNo }) => doctorNo === doctorNumber)?.name || ''

/** The number identifies the doctor, and the name is copied with it. */
export const doctorMapping: SharedValueMapping = { keys: ['flupDocId'], beside: { flupDoc: findDoctorName } }
