/** Logs in offline, with the user list of the last synchronisation. */
import dayjs from 'dayjs'
import { getStorageSyncFormat } from '@/common/storage'
import { $toast } from '@/common/toast'
import { toRecords, toText } from '@/common/values'
import { getLoginInfo } from '@/config/cache'
import type { UserInfo } from '@/config/types'
import { journal } from '@/database/journal'
import { HOME_PAGE } from '@/navigation/registry'
import { platform } from '@/platform'
import { shouldStayConnected } from '@/platform/browser/new-version'
import { useAppStore } from '@/store/app'
import { deleteRememberedChoices } from '@/store/remembered-choices'
import { useUserStore } from '@/store/user'
import { type Credentials, getPasswordDigest, hashForUserList, withPasswordHint } from './credentials'
import { recentAccounts } from './recent-logins'

const LOGIN_VALID_DAYS = 3
const STAY_CONNECTED_MESSAGE = '\n请让应用开着，再保持联网几分钟：它还没有保存到本机，没有网络时打不开'

/** A user in the server's list, where `password` is the SHA-1 hash of the password digest. */
interface ListedUser extends UserInfo {
  password?: string
}

/**
 * Storage key of the account that was used for the synchronisation. The login page fills it in, even after a restart.
 */
const NEXT_LOGIN_KEY = 'nextLogin'

/**
 * Stores the digest only, so a password typed for the synchronisation isn't kept here.
 */
export const saveNextLogin = ({ account, passwordMd5 }: Credentials): void =>
  platform.storage.set(NEXT_LOGIN_KEY, { account, passwordMd5 })

/**
 * The synchronisation's account takes precedence until a login succeeds, because `saveLogin`
 * removes it. After that, the current login is the fallback.
 */
export const readNextLogin = (): Partial<Credentials> =>
  (platform.storage.get(NEXT_LOGIN_KEY) as Credentials | undefined) ?? getLoginInfo()

export const readUsers = (): ListedUser[] => toRecords(getStorageSyncFormat('userInfoList'))

/**
 * The comparison with the stored account has to come before `setLoginInfo`, which records the new
 * one. Otherwise a change of doctor would go unnoticed and the previous doctor's remembered
 * choices would stay.
 */
function saveLogin(account: string, passwordMd5: string, user: ListedUser): void {
  if (account !== getLoginInfo().account) deleteRememberedChoices()
  platform.storage.remove(NEXT_LOGIN_KEY)
  // Replaces an older entry of the same account, so the list keeps only the digest that worked
  // last.
  recentAccounts.add({ account, passwordMd5, name: user.doctorInfo?.name ?? '' })
  useUserStore().setToken({
    token: `offline:${account}`,
    tokenExpired: dayjs().add(LOGIN_VALID_DAYS, 'day').valueOf(),
  })
  const appStore = useAppStore()
  appStore.setLoginInfo({ account, passwordMd5 })
  appStore.setUserInfo(user)
  journal.refreshAccountCache()
}

/**
 * A failed login shows a toast and resolves normally, so callers can't recognise it by a
 * rejection.
 */
export async function logIn(credentials: Credentials): Promise<void> {
  const users = readUsers()
  if (!users.length) return $toast('请先同步用户数据再进行登录')

  const { account } = credentials
  // A typed password is digested first, whereas a stored digest is used as it is. Both then go
  // through SHA-1, because the list holds the hash of the digest's hex text.
  const passwordDigest = getPasswordDigest(credentials)
  const passwordHash = hashForUserList(passwordDigest)
  // If several entries match, the last one in the list wins.
  const user = users.findLast(
    (listedUser) => toText(listedUser.account) === account && listedUser.password === passwordHash,
  )
  if (!user) return $toast(withPasswordHint('用户名或密码错误'))

  $toast(`登录成功${shouldStayConnected() ? STAY_CONNECTED_MESSAGE : ''}`)
  saveLogin(account, passwordDigest, user)
  await platform.navigation.replace(HOME_PAGE)
}
