/** Checks for empty values, one for each purpose: null, whitespace or "[]" are empty for some purposes only. */
import { isBlank } from './values'

const isMissing = (value: unknown) => value === undefined || value === null

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0

/** Servers send these texts in place of empty values. */
const EMPTY_TEXTS = ['', '[]', '{}', 'null']

export const isEmptyFor = {
  /** Only an empty text lowers a record's completeness. Missing keys and null don't. */
  completeness: (value: unknown) => value === '',

  /** Empty values aren't copied when a visit is converted to another kind. Null is copied. */
  conversion: (value: unknown) => value === undefined || value === '',

  /** Empty values of earlier visits aren't offered for import. 0 isn't empty, as in 0 cigarettes a day. */
  import(value: unknown) {
    if (typeof value === 'string') return EMPTY_TEXTS.includes(value.trim())
    return isMissing(value) || (typeof value === 'object' && Object.keys(value as object).length === 0)
  },

  required: (value: unknown) => isBlank(value) || isEmptyList(value),

  /** Finds the fields that the doctor still has to fill in. Whitespace counts as empty. */
  locator(value: unknown) {
    if (typeof value === 'string') return !value.trim()
    return isMissing(value) || Number.isNaN(value) || isEmptyList(value)
  },
}
