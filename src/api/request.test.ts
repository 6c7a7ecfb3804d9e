/*
 * Runs the endpoint calls against a test platform and checks their results, toasts, failure
 * reasons and the requests sent. Each test that expects a request sets `serverReply` first, and
 * the handler reads it when the request arrives. The setup renews the platform, address and login
 * before each test, but not `serverReply`, which keeps its value from the test before.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { type HttpReply, platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { downloadLastCheck, pullSuifangData, uploadGxyFollow, uploadTcmSetFollowUp } from './endpoints'

let testPlatform: ReturnType<typeof installTestPlatform>
/**
 * Undefined makes the handler throw, as if no reply came.
 */
let serverReply: HttpReply | undefined
let now = Date.now()

const successBody = { code: 200, msg: 'ok', data: [1] }

beforeEach(() => {
  // `request` logs each failed reply, which would clutter the test output.
  vi.spyOn(console, 'error').mockReturnValue()
  // Lets ten seconds pass between tests, because a toast isn't repeated within two seconds.
  now += 10_000
  // Fakes only the date, so promises and timers run as usual.
  vi.useFakeTimers({ toFake: ['Date'], now })
  testPlatform = installTestPlatform(() => {
    if (!serverReply) throw new Error('request:fail')
    return serverReply
  })
  platform.storage.set('sysWebUrl', 'http://server')
  setCachedConfig('loginInfo', { account: 'a', passwordMd5: 'digest' })
  // Vitest calls the returned function after each test.
  return () => {
    vi.useRealTimers()
    vi.restoreAllMocks()
  }
})

// The third column tells two empty results apart: null is a success without data, undefined a
// failure.
it.each([
  ['success', { status: 200, data: successBody }, [1], []],
  ['success whatever the status', { status: 500, data: successBody }, [1], []],
  ['success without data', { status: 200, data: { code: 200 } }, null, []],
  ['a refusal', { status: 200, data: { code: 500, msg: '已终止管理' } }, undefined, ['已终止管理']],
  [
    'a changed password',
    { status: 200, data: { code: 401, msg: '用户名或密码错误' } },
    undefined,
    ['用户名或密码错误\n如果改过密码，请在登录页同步“系统数据”，再用新密码登录'],
  ],
  ['a code as text', { status: 200, data: { code: '200', msg: '操作成功' } }, undefined, ['请求失败']],
  ['HTML instead of JSON', { status: 200, data: '<html>' }, undefined, ['请求失败']],
  [
    'an expired login',
    { status: 401, data: '<html>' },
    undefined,
    ['请求失败：未授权或登录已过期，请重新登录（HTTP 401）'],
  ],
  ['no reply', undefined, undefined, ['网络请求失败，请检查网络连接后重试']],
])(
  'returns the data, or shows the failure unless the request is silent: %s',
  async (_case, reply, result, toasts) => {
    serverReply = reply
    expect(await uploadGxyFollow({ followUpList: [] })).toEqual(result)
    expect(testPlatform.feedback.toasts).toEqual(toasts)

    // Repeats the upload silently. The toasts must still be those of the first call, and only a
    // missing reply rejects.
    const silentUpload = uploadGxyFollow({ followUpList: [] }, { silent: true })
    if (reply) expect(await silentUpload).toEqual(result)
    else await expect(silentUpload).rejects.toThrow('request:fail')
    expect(testPlatform.feedback.toasts).toEqual(toasts)
  },
)

// A code in the body decides before the HTTP status does. The status counts only for replies
// without a code: HTML with 404 is a refusal, with 403 it means busy, and with 200 it stays
// unclear.
it.each([
  [{ code: 500, msg: '已终止管理' }, 'refused'],
  [{ code: '200' }, 'unclear'],
  [{ code: 504, msg: 'Gateway Timeout' }, 'unclear'],
  ['<html>', 'unclear'],
  ['<html>', 'refused', 404],
  ['<html>', 'busy', 403],
  [{ code: 503, msg: '系统繁忙' }, 'busy'],
])('classifies the reply %j as "%s"', async (data, expected, status = 200) => {
  serverReply = { status, data }
  const tell = vi.fn()
  await uploadGxyFollow({ followUpList: [] }, { tell })
  expect(tell).toHaveBeenCalledWith(expect.any(String), expected)
})

it('sends each endpoint the credentials that it expects', async () => {
  serverReply = { status: 200, data: successBody }
  // Expects the whole reply instead of `[1]`, because this endpoint sets `returnFullResponse`.
  expect(await uploadTcmSetFollowUp({ dataList: [] })).toEqual(successBody)
  await pullSuifangData({ certNumIds: ['1'] })
  await downloadLastCheck({ certNumId: '1' })
  expect(testPlatform.requests.map(({ method, url, body }) => [method, url, body])).toEqual([
    [
      'POST',
      'http://server/korvel-sys/upload/tcmset/uploadTcmSetFollowUp',
      { account: 'a', pwd: 'digest', dataList: [] },
    ],
    [
      'POST',
      'http://server/korvel-sys/publichealth/suifang',
      { account: 'a', password: 'digest', certNumIds: ['1'] },
    ],
    ['GET', 'http://server/korvel-sys/download/check?certNumId=1', undefined],
  ])
})

it('sends nothing if no server address is stored', async () => {
  platform.storage.remove('sysWebUrl')
  // The address is looked up before the request's error handling starts, so the call rejects even
  // though it isn't silent.
  await expect(uploadGxyFollow({})).rejects.toThrow('未配置服务器地址')
  expect(testPlatform.requests).toEqual([])
})
