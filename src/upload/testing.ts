/** A device in memory that is logged in at a server, for tests of what goes there. */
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

/** `hear` gets each answer's text and says what arrives of it. */
export async function installTestDevice(
  { url, account, password }: TestServer,
  hear: (address: string, answer: () => Promise<string>) => Promise<string> = (_address, answer) => answer(),
) {
  const device = installTestPlatform(async ({ url: address, method, body }): Promise<HttpReply> => {
    let status = 0
    const text = await hear(address, async () => {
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
  device.feedback.toasts.length = 0
  return device
}
