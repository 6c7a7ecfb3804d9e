import { recentAccounts } from '@/api/known-accounts'
import { getLoginInfo } from '@/config/cache'
import { hasDownloadedGrids } from '@/sync/merge/seen'

/**
 * Returns the account for the login form after a synchronisation, or an empty string if the doctor has to enter it. The
 * synchronisation may have used a shared account or that of a colleague. The doctor mustn't log in with it, because
 * records are uploaded in the name of the logged-in account.
 */
export function getAccountToLogIn(syncAccount: string, formAccount: string): string {
  const { account: lastAccount = '' } = getLoginInfo()
  const hasLoggedIn = (account: string) =>
    recentAccounts.all().some((recentAccount) => recentAccount.account === account)
  const doctorAccount = hasLoggedIn(formAccount) ? formAccount : lastAccount
  if (!doctorAccount || doctorAccount === syncAccount) return syncAccount
  const isShared = !hasLoggedIn(syncAccount) && hasDownloadedGrids(syncAccount)
  if (hasDownloadedGrids(doctorAccount) && !isShared) return syncAccount
  // The form contains the last account by default, so it doesn't show who is using the device now.
  return hasLoggedIn(syncAccount) && formAccount === lastAccount ? '' : formAccount
}
