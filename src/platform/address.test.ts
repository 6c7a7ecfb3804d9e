import { expect, it } from 'vitest'
import { parseAddress } from './address'

const recordJson = JSON.stringify({
  residentName: '张"三" {',
  address: 'A#3 & B? 100%25 \\',
  rows: [{ a: ']}' }],
})

it.each([
  ['/pages/a', '/pages/a', {}],
  ['/pages/a?', '/pages/a', {}],
  ['/pages/a?type=edit&id=5', '/pages/a', { type: 'edit', id: '5' }],
  ['a?data={}&x=1', 'a', { data: '{}', x: '1' }],
  [
    `/pages/a?mode=info&data=${recordJson}&index=2`,
    '/pages/a',
    { mode: 'info', data: recordJson, index: '2' },
  ],
  [
    '/pages/a?url=https%3A%2F%2Fhost%2F%3F%23%2Flist&title=%E5%BF%83',
    '/pages/a',
    { url: 'https://host/?#/list', title: '心' },
  ],
  // A name that only looks like JSON, a text that isn't encoded, a value with "=", a parameter without a value.
  ['/a?name=[王&half=100%&token=a=b&flag', '/a', { name: '[王', half: '100%', token: 'a=b', flag: '' }],
  ['/a?type=edit&type=&id=1&id=2', '/a', { type: 'edit', id: '2' }],
])('parses %s', (address, path, query) => {
  expect(parseAddress(address)).toEqual({ path, query })
})
