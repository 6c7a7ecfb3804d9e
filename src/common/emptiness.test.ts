/*
 * Runs each value through every emptiness check and compares the names of those that call it
 * empty.
 */
import { expect, it } from 'vitest'
import { isEmptyFor } from './emptiness'

// List the purposes in the order in which isEmptyFor declares them, because the comparison depends
// on order.
it.each([
  ['', ['completeness', 'conversion', 'import', 'required', 'locator']],
  [undefined, ['conversion', 'import', 'required', 'locator']],
  [null, ['import', 'required', 'locator']],
  [[], ['import', 'required', 'locator']],
  [{}, ['import']],
  ['  ', ['import', 'locator']],
  ['[]', ['import']],
  [' {} ', ['import']],
  ['null', ['import']],
  [Number.NaN, ['locator']],
  [0, []],
  [false, []],
  ['0', []],
  [[''], []],
])('counts %j as empty only for these purposes: %j', (value, purposes) => {
  const emptyChecks = Object.entries(isEmptyFor).filter(([, isEmpty]) => isEmpty(value))
  expect(emptyChecks.map(([purpose]) => purpose)).toEqual(purposes)
})
