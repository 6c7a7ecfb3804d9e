/** Checks for empty values, one for each purpose: null, whitespace or "[]" are empty for some purposes only. */
import { isBlank } from './values'

const isMissing = (value: unknown) => value === undefined || value === null

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0

/** Servers send these texts in place of empty values. */
const EMPTY_TEXTS = ['', '[]', '{}', 'null']

export const isEmptyFor = {
  /** Missing keys don't lower a record's completeness. */
  completeness: (value: unknown) => value === '',

  /** A visit that is converted to another kind keeps all other values, null included. */
  conversion: (value: unknown) => value === undefined || value === '',

  /** Earlier visits offer all other values for import, such as 0 cigarettes a day. */
  import(value: unknown) {
    if (typeof value === 'string') return EMPTY_TEXTS.includes(value.trim())
    return isMissing(value) || (typeof value === 'object' && Object.keys(value as object).length === 0)
  },

  required: (value: unknown) => isBlank(value) || isEmptyList(value),

  /** Used to find fields that the doctor still has to fill in. Whitespace counts as empty. */
  locator(value: unknown) {
    if (typeof value === 'string') return !value.trim()
    return isMissing(value) || Number.isNaN(value) || isEmptyList(value)
  },
}
