/** What counts as empty depends on who asks. */
import { isBlank } from './values'

const isMissing = (value: unknown) => value === undefined || value === null

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0

/** Texts in which servers say that there is nothing. */
const NOTHING = ['', '[]', '{}', 'null']

export const isEmptyFor = {
  /** How complete a record is: fields that it never had don't count against it. */
  completeness: (value: unknown) => value === '',

  /** A visit that turns into one of another kind hands on everything that was filled in, null and 0 too. */
  conversion: (value: unknown) => value === undefined || value === '',

  /** What an earlier visit has to offer: a daily 0 cigarettes is worth taking over. */
  import(value: unknown) {
    if (typeof value === 'string') return NOTHING.includes(value.trim())
    return isMissing(value) || (typeof value === 'object' && Object.keys(value as object).length === 0)
  },

  /** What a form demands before it can be saved. */
  required: (value: unknown) => isBlank(value) || isEmptyList(value),

  /** What the doctor still has to fill in on the screen: blanks are no answer. */
  locator(value: unknown) {
    if (typeof value === 'string') return !value.trim()
    return isMissing(value) || Number.isNaN(value) || isEmptyList(value)
  },
}
