/** Simulates a device that is logged in to a test server. */
import { createPinia, setActivePinia } from 'pinia'
import { getPasswordDigest } from '@/api/credentials'
import { invalidateBigDataCache, setCachedConfig } from '@/config/cache'
import { prepareDatabase } from '@/database/ready'
import type { HttpReply } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import { installTestPlatform } from '@/platform/testing'

interface TestServer {
  url: string
  account: string
  password: string
}

/**
 * `interceptReply` runs for each request. `getReplyText` sends it to the server, and the returned text is what the
 * device receives.
 */
export async function installTestDevice(
  { url, account, password }: TestServer,
  interceptReply: (address: string, getReplyText: () => Promise<string>) => Promise<string> = (
    _address,
    getReplyText,
  ) => getReplyText(),
) {
  const testPlatform = installTestPlatform(async ({ url: address, method, body }): Promise<HttpReply> => {
    let status = 0
    const text = await interceptReply(address, async () => {
      const reply = await fetch(address, { method, body: JSON.stringify(body) }).catch((error) => {
        throw new Error(`request:fail ${error}`)
      })
      status = reply.status
      return reply.text()
    })
    return { status, data: parseExactJson(text) }
  })
  setActivePinia(createPinia())
  invalidateBigDataCache()
  setCachedConfig('sysWebUrl', url)
  setCachedConfig('loginInfo', {
    account,
    passwordMd5: getPasswordDigest({ account, password, passwordMd5: '' }),
  })
  await prepareDatabase()
  testPlatform.feedback.toasts.length = 0
  return testPlatform
}
