import { expect, it } from 'vitest'
import { isEmptyFor } from './emptiness'

/** The questions to which the value is empty. */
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
])('judges %j', (value, questions) => {
  const empty = Object.entries(isEmptyFor).filter(([, isEmpty]) => isEmpty(value))
  expect(empty.map(([question]) => question)).toEqual(questions)
})
