/*
 * Checks which archive fields count as missing and which history entries count as a disease.
 */
import { expect, it } from 'vitest'
import { archiveCompletenessKeys, getMissingProfileFields, hasDisease } from './archive'

it('lists the labels of empty archive fields', () => {
  // Neither the null `sex` nor absent keys such as `residentName` are reported, only the empty
  // text.
  expect(getMissingProfileFields({ nation: '', sex: null })).toEqual(['民族'])
  expect(getMissingProfileFields()).toHaveLength(archiveCompletenessKeys.length)
})

// An `id` key counts even if it is null. An `id` on another disease's entry doesn't.
it.each([
  [[{ historyName: '0202', value: '2020-01' }], true],
  [[{ historyName: '0202', value: ['a'] }], true],
  [[{ historyName: '0202', value: '', id: null }], true],
  [
    [
      { historyName: '0202', value: '' },
      { historyName: '0203', id: 1 },
    ],
    false,
  ],
  [undefined, false],
])('finds hypertension in the history %j: %s', (history, hasHypertension) => {
  expect(hasDisease(history, '0202')).toBe(hasHypertension)
})
