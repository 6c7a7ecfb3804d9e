/** What an open form can take over from one earlier visit: the fields that it shows, under their names. */
import { safeDeepClone } from '@/common/clone'
import { parseDay, today } from '@/common/dates'
import { isEmptyFor } from '@/common/emptiness'
import { type CarriedOverValues, findDateKey, getEnteredValues, getValueNature } from '@/forms/natures'
import { type Field, type Form, type FormDefinition, type FormRecord, keysOf } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import { getMissedVisitKeys } from '../form/codes'
import { copyListRows } from '../form/medication/copied-rows'
import type { ImportField } from './fields'
import type { ImportMapping } from './place'
import { previewValues } from './preview'
import { convertValue, getShownKeys } from './transfer'

/** What the doctor takes over or leaves as one. */
interface FormValue {
  /** The first key tells it from the others. */
  keys: readonly string[]
  label: string
  /** Says from when it is. */
  dayKey?: string
}

export interface ImportItem extends FormValue {
  /** The card on which it stands. */
  group: string
  /** What the form's record takes over. */
  data: FormRecord
  preview: string
  /** The form holds a value there already, which came along from elsewhere. */
  overwrite: boolean
  /** What was entered now, or measured for this record, isn't replaced by anything old. */
  isKept: boolean
  /** Ticked before the doctor has looked. */
  ticked: boolean
}

/** A weight and the weight that is aimed at stand in one field, and aren't taken over together. */
export function getFieldValues(table: FormDefinition, field: Field): FormValue[] {
  // The day of a value is nothing without it.
  if (field.kind === 'date' && field.datedKey) return []
  const keys = keysOf(field)
  const natures = new Set(keys.map((key) => getValueNature(table, key)))
  if (field.kind !== 'pair' || natures.size === 1)
    return [{ keys, label: field.label, dayKey: keys.map((key) => findDateKey(table, key)).find(Boolean) }]
  return field.keys.map((key, position) => ({
    keys: [key],
    label: `${field.label} ${field.placeholders[position]}`,
  }))
}

export interface ImportContext {
  /** Where the kind of the earlier visit keeps its values, and that of the open form. */
  source: ImportMapping
  target: ImportMapping
  sourceData: FormRecord
  /** Of the earlier visit. */
  day: string
  form: Form
  /** The form as it was opened. */
  opened: CarriedOverValues
}

/** The day of the open visit. */
export const getFormDay = ({ record }: Form): string => parseDay(record.followupDate) || today()

export function resolveImportFields(resolution: ImportContext): ImportItem[] {
  const { source, target, sourceData, day, form, opened } = resolution
  const { definition: table, settings, state, record, origins } = form
  const places = (Object.keys(target) as ImportField[]).map((name) => ({
    keys: getShownKeys(target[name]),
    data: convertValue(sourceData, source[name], target[name]),
  }))
  const own = Object.entries(source === target ? sourceData : {}).filter(
    ([, value]) => !isEmptyFor.import(value),
  )
  const all: FormRecord = Object.assign(Object.fromEntries(own), ...places.map(({ data }) => data))

  // A text for "other" has its place once that is chosen.
  const filled = useForm({ definition: table, settings, state, record: { ...record, ...all } })
  const shown = filled.shownKeys()

  /** With what the server reads under other keys. */
  const dataOf = ({ keys, dayKey }: FormValue): FormRecord => {
    const given = keys.filter((key) => key in all)
    if (given.length && dayKey && dayKey in all && shown.includes(dayKey)) given.push(dayKey)
    const along = places.filter((place) => place.keys.some((key) => keys.includes(key)))
    return Object.assign(
      Object.fromEntries(given.map((key) => [key, all[key]])),
      ...along.map(({ data }) => data),
    )
  }
  const entered = getEnteredValues(form, opened)
  const isOfOneDay = (key: string) => ['measured', 'own'].includes(getValueNature(table, key))
  const missed = getMissedVisitKeys(all)
  // That another disease is under control says nothing about this one.
  const classes = source === target ? [] : getShownKeys(target.followupClass)
  const isMeasuredToday = (key: string) =>
    day === getFormDay(form) && getValueNature(table, key) === 'measured' && !classes.includes(key)
  const isTrueToday = (key: string) =>
    isMeasuredToday(key) ||
    (!isOfOneDay(key) && getValueNature(table, key) !== 'event' && !missed.includes(key))
  const hasOwn = (key: string) =>
    !isEmptyFor.import(record[key]) &&
    (key in entered || (isOfOneDay(key) && origins[key]?.day === undefined))

  return table.cards.filter(filled.isCardShown).flatMap(({ title, fields }) => {
    return fields
      .filter((field) => field.kind !== 'resident' && filled.isShown(field))
      .flatMap((field) => getFieldValues(table, field))
      .map((value) => ({ ...value, data: dataOf(value) }))
      .filter(({ data }) => Object.keys(data).length > 0)
      .map((value) => {
        const isFilled = value.keys.some((key) => !isEmptyFor.import(record[key]))
        const { keys, dayKey = '' } = value
        // The day of the visit says nothing of its own.
        const isDated = record[dayKey] !== getFormDay(form)
        const isKept = isFilled && [...keys, ...(isDated ? [dayKey] : [])].some(hasOwn)
        const overwrite = isFilled && !isKept
        // The drugs for one disease take the place of those for another only when the doctor wants that, and those of a
        // stored visit, from which some may have been stopped, never by themselves.
        const isList = value.keys.some((key) => Array.isArray(value.data[key]))
        const keepsList = isList && (state.editing || (source !== target && overwrite))
        return {
          ...value,
          group: title,
          preview: previewValues(form, value.keys, value.data),
          overwrite,
          isKept,
          ticked: !isKept && value.keys.every(isTrueToday) && !keepsList,
        }
      })
  })
}

/** What the ticked items put into the form's record: copies, because the doctor goes on to edit them there. */
export function buildImportData(items: readonly ImportItem[], ticked: readonly string[]) {
  const fields = items.filter(({ keys, isKept }) => !isKept && ticked.includes(keys[0]!))
  const values = fields.flatMap(({ data }) => Object.entries(safeDeepClone(data)))
  const data = copyListRows(Object.fromEntries(values))
  return { data, count: fields.length, fields }
}
