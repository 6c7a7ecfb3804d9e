/** A stored visit turns out to be about somebody else than the resident in whose name it was begun. */
import { type Carried, natureOf } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import { joinLists } from '@/records/store-record'
import { isSame } from '@/records/versions'
import { SERVER_KEYS } from '../deleted-visits'
import { isAboutThePerson } from '../form/resident-fields'
import { valuesOf } from '../history-import/items'
import type { VisitKind } from '../kind'
import { answersBeside, listsOf } from './second-visit'

/** The meeting was as it was, whoever was met, unless that was taken over from another one. */
const OF_MEETING = ['followupMeth', 'visitEffect', 'flupDocId', 'flupDoc', 'visitUnit']

/**
 * What was entered stays, with what belongs to it: the other value of a pair, its day, the class. All else came along from
 * earlier days or is as `former` says, with which the visit was begun, and gives way to what it would have begun with for
 * the right resident.
 */
export function asBegunFor(kind: VisitKind, form: Form, former: Carried, right: Carried): Carried {
  const { table, record } = form
  const { record: begun, origins } = right
  const cameAlong = (key: string) => {
    const { day, taken } = form.origins[key] ?? {}
    return (day ?? taken) !== undefined
  }
  const isEntered = (key: string) => !cameAlong(key) && !isSame(record[key], former.record[key])
  const values = table.cards.flatMap(({ fields }) => fields.flatMap((field) => valuesOf(table, field)))
  const days = values.flatMap(({ dayKey }) => dayKey ?? [])
  const entered = Object.keys(record).filter((key) => isEntered(key) && !days.includes(key))
  const kept = new Set([
    ...entered,
    ...values
      .filter(({ keys }) => keys.some(isEntered))
      .flatMap(({ keys, dayKey }) => [...keys, ...(dayKey ? [dayKey] : [])]),
    ...answersBeside(form, entered, begun),
  ])
  if (kind.classedBy?.some((key) => kept.has(key))) kept.add('followupClass')
  const lists = listsOf(kind).filter((key) => key in record)
  const ofMeeting = OF_MEETING.filter((key) => form.origins[key]?.taken === undefined)
  const isTheirs = (key: string) =>
    ![...ofMeeting, ...SERVER_KEYS, ...lists].includes(key) &&
    !kept.has(key) &&
    !isAboutThePerson(key) &&
    natureOf(table, key) !== 'own'
  const left = Object.keys({ ...former.record, ...begun }).filter(isTheirs)
  const shown = Object.fromEntries(lists.map((key) => [key, form.origins[key]?.taken ?? former.record[key]]))
  const theirs: FormRecord = {
    ...Object.fromEntries(left.map((key) => [key, begun[key] ?? ''])),
    ...joinLists(lists, { now: record, shown }, begun),
  }
  // Where both say the same, it is from another day.
  const changed = Object.keys(theirs).filter((key) => cameAlong(key) || !isSame(theirs[key], record[key]))
  return { record: Object.fromEntries(changed.map((key) => [key, theirs[key]])), origins }
}
