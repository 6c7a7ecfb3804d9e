/*
 * Tests the two ways an error becomes text: a translation for the doctor, and the original message
 * for logs.
 */
import { expect, it } from 'vitest'
import { errorText, translateError } from './errors'

// A numeric statusCode takes precedence over the text patterns. Without one, the text is
// lowercased and the first matching pattern applies. A 500 inside an ID number, or in 1,500 and
// 500.50, must not be read as a server error.
it.each([
  [
    { errMsg: 'request:fail Timeout', statusCode: 502 },
    '网络请求失败，请检查网络连接（服务器状态：502 网关错误）',
  ],
  [{ message: 'boom', statusCode: 418 }, '服务器异常（状态码 418）（HTTP 418）'],
  [new Error('Network Error'), '网络请求失败，请检查网络连接后重试'],
  ['404 Not Found', '请求的资源不存在（HTTP 404）'],
  ['INTERNAL Server Error', '服务器内部错误（HTTP 500）'],
  ['请求出错:500', '服务器内部错误（HTTP 500）'],
  ['身份证 110105195001500021 重复', '身份证 110105195001500021 重复'],
  ['应付 1,500 元，已付 500.50 元', '应付 1,500 元，已付 500.50 元'],
  [{ errMsg: '', msg: 'baseURL is not set' }, 'Base URL未设置，请先进行数据同步'],
  ['Login failed: HTTP 503', '登录平台失败，请稍后再试；仍然失败时请核对设置中的平台地址和密钥'],
  ['Connect failed', '连接失败，请检查网络后重试'],
  ['SQLITE_FULL: sqlite3 result code 13: database or disk is full', '设备存储空间已满，请清理后重试'],
  ['Encountered full disk while opening backing store for indexedDB.open.', '设备存储空间已满，请清理后重试'],
  [
    'The operation failed because it would cause the application to exceed its storage quota.',
    '设备存储空间已满，请清理后重试',
  ],
  [{ code: 7 }, '{"code":7}'],
  [undefined, '未知错误'],
  ['', '未知错误'],
])('translates the error %j', (error, text) => {
  expect(translateError(error)).toBe(text)
})

// A TypeError without a message falls back to its name, and a plain object without one to its
// JSON.
it.each([
  [new Error('broken'), 'broken'],
  [new TypeError(), 'TypeError'],
  [{ errMsg: 'navigateTo:fail' }, 'navigateTo:fail'],
  [{ code: 1 }, '{"code":1}'],
  [undefined, 'undefined'],
])('returns the text of the error %j', (error, text) => {
  expect(errorText(error)).toBe(text)
})
