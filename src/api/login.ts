/** Logs in without a network, against the user list of the last synchronisation. */
import dayjs from 'dayjs'
import { getStorageSyncFormat } from '@/common/storage'
import { $toast } from '@/common/toast'
import { toRecords } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import type { UserInfo } from '@/config/types'
import { journal } from '@/database/journal'
import { HOME_PAGE } from '@/navigation/registry'
import { platform } from '@/platform'
import { shouldStayConnected } from '@/platform/browser/new-version'
import { useAppStore } from '@/store/app'
import { deleteRememberedChoices } from '@/store/choices'
import { useUserStore } from '@/store/user'
import { type Credentials, getPasswordDigest, hashForUserList, withPasswordHint } from './credentials'
import { recentAccounts } from './known-accounts'

const LOGIN_DAYS = 3
const STAY_CONNECTED = '\n请让应用开着，再保持联网几分钟：它还没有保存到本机，没有网络时打不开'

/** As the server sends it; the password is a digest of the digest. */
interface ListedUser extends UserInfo {
  password?: string
}

/** Whoever has synchronised logs in next, also when the application was closed in between. */
const NEXT = 'nextLogin'

export const saveNextLogin = ({ account, passwordMd5 }: Credentials): void =>
  platform.storage.set(NEXT, { account, passwordMd5 })

export const readNextLogin = (): Partial<Credentials> =>
  (platform.storage.get(NEXT) as Credentials | undefined) ?? getLoginInfo()

export const readUsers = (): ListedUser[] => toRecords(getStorageSyncFormat('userInfoList'))

function keepLogin(account: string, passwordMd5: string, user: ListedUser): void {
  if (account !== getLoginInfo().account) deleteRememberedChoices()
  platform.storage.remove(NEXT)
  recentAccounts.add({ account, passwordMd5, name: user.doctorInfo?.name ?? '' })
  useUserStore().setToken({
    token: `offline:${account}`,
    tokenExpired: dayjs().add(LOGIN_DAYS, 'day').valueOf(),
  })
  const app = useAppStore()
  app.setLoginInfo({ account, passwordMd5 })
  app.setUserInfo(user)
  journal.refreshAccountCache()
}

export async function logIn(credentials: Credentials): Promise<void> {
  const users = readUsers()
  if (!users.length) return $toast('请先同步用户数据再进行登录')

  const { account } = credentials
  const digest = getPasswordDigest(credentials)
  const password = hashForUserList(digest)
  const user = users.findLast((one) => one.account === account && one.password === password)
  if (!user) return $toast(withPasswordHint('用户名或密码错误'))

  $toast(`登录成功${shouldStayConnected() ? STAY_CONNECTED : ''}`)
  keepLogin(account, digest, user)
  await platform.navigation.replace(HOME_PAGE)
}
