/*
 * Compares the parsed value of each sample text with the expected one.
 */
import { expect, it } from 'vitest'
import { parseExactJson } from './exact-json'

// 9007199254740991 is 2^53 - 1, so it stays a number. The digits between commas in the remark
// match the quoting pattern, which forces the exact parser.
it.each([
  ['{"id":1734567890123456789,"n":12}', { id: '1734567890123456789', n: 12 }],
  ['[-9007199254740993, 9007199254740991, 1.5]', ['-9007199254740993', 9007199254740991, 1.5]],
  [
    '{"phone":"13800138000","remark":"编号,1734567890123456789,复查","id":1734567890123456789}',
    { phone: '13800138000', remark: '编号,1734567890123456789,复查', id: '1734567890123456789' },
  ],
  ['<html>502</html>', '<html>502</html>'],
  ['', ''],
])('parses %s, and leaves long integers and invalid JSON as text', (text, value) => {
  expect(parseExactJson(text)).toEqual(value)
})
