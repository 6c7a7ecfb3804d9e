import { expect, it } from 'vitest'
import { getMissingProfileFields, profile } from './archive'

it('names what an archive lacks', () => {
  expect(getMissingProfileFields({ nation: '', sex: null })).toEqual(['民族'])
  expect(getMissingProfileFields()).toHaveLength(profile.length)
})
