/** A stored visit turns out to be about somebody else than the resident in whose name it was begun. */
import { type CarriedOverValues, getValueNature, isDateWithoutFinding } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import { mergeLists } from '@/records/store-record'
import { isSameValue } from '@/records/versions'
import { SERVER_KEYS } from '../deleted-visits'
import { isPersonKey } from '../form/resident-fields'
import { getFieldValues } from '../history-import/items'
import type { VisitKind } from '../kind'
import { getListKeys, getRequiredAnswerKeys } from './second-visit'

/** The meeting was as it was, whoever was met. */
const OF_MEETING = ['followupMeth', 'visitEffect', 'flupDocId', 'flupDoc', 'visitUnit']

/**
 * What was entered stays, with what belongs to it: the other value of a pair, its day, the class. All else came along from
 * earlier days or is as `former` says, with which the visit was begun, and gives way to what it would have begun with for
 * the right resident.
 */
export function replaceCarriedOverValues(
  kind: VisitKind,
  form: Form,
  former: CarriedOverValues,
  right: CarriedOverValues,
): CarriedOverValues {
  const { definition: table, record } = form
  const { record: begun, origins } = right
  const cameAlong = (key: string) => form.origins[key]?.day !== undefined
  const isEntered = (key: string) =>
    !cameAlong(key) &&
    !isSameValue(record[key], former.record[key]) &&
    !isDateWithoutFinding(table, record, key)
  const together = table.cards
    .flatMap(({ fields }) => fields.flatMap((field) => getFieldValues(table, field)))
    .map(({ keys, dayKey }) => [...keys, ...(dayKey ? [dayKey] : [])])
  const entered = Object.keys(record).filter(isEntered)
  const kept = new Set([
    ...entered,
    ...together.filter((keys) => keys.some(isEntered)).flat(),
    ...getRequiredAnswerKeys(form, entered, begun),
  ])
  if (kind.classedBy?.some((key) => kept.has(key))) kept.add('followupClass')
  const lists = getListKeys(kind).filter((key) => key in record)
  const isTheirs = (key: string) =>
    ![...OF_MEETING, ...SERVER_KEYS, ...lists].includes(key) &&
    !kept.has(key) &&
    !isPersonKey(key) &&
    getValueNature(table, key) !== 'own'
  const left = Object.keys({ ...former.record, ...begun }).filter(isTheirs)
  const shown = Object.fromEntries(lists.map((key) => [key, (cameAlong(key) ? record : former.record)[key]]))
  const theirs: FormRecord = {
    ...Object.fromEntries(left.map((key) => [key, begun[key] ?? ''])),
    ...mergeLists(lists, { now: record, shown }, begun),
  }
  // Where both say the same, it is from another day.
  const changed = Object.keys(theirs).filter(
    (key) => cameAlong(key) || !isSameValue(theirs[key], record[key]),
  )
  // A list with a row that was entered is of this visit.
  const older = Object.entries(origins).filter(([key]) => isSameValue(theirs[key], begun[key]))
  return {
    record: Object.fromEntries(changed.map((key) => [key, theirs[key]])),
    origins: Object.fromEntries(older),
  }
}
