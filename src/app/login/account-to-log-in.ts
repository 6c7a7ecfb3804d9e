import { recentAccounts } from '@/api/recent-logins'
import { getLoginInfo } from '@/config/cache'
import { hasDownloadedGrids } from '@/sync/merge/seen-records'

/**
 * Returns the account for the login form after a synchronisation, or an empty string if the doctor has to enter it. The
 * synchronisation may have used a shared account or a colleague's. The doctor mustn't log in with such an account,
 * because records are uploaded in the name of the logged-in account.
 */
export function getAccountToLogIn(syncAccount: string, formAccount: string): string {
  const { account: lastAccount = '' } = getLoginInfo()
  const hasLoggedIn = (account: string) =>
    recentAccounts.all().some((recentAccount) => recentAccount.account === account)
  const doctorAccount = hasLoggedIn(formAccount) ? formAccount : lastAccount
  if (!doctorAccount || doctorAccount === syncAccount) return syncAccount
  const isSyncAccountShared = !hasLoggedIn(syncAccount) && hasDownloadedGrids(syncAccount)
  if (hasDownloadedGrids(doctorAccount) && !isSyncAccountShared) return syncAccount
  // After a colleague's synchronisation, the last account in the form doesn't show who is using the device now: it was
  // filled in by default.
  return hasLoggedIn(syncAccount) && formAccount === lastAccount ? '' : formAccount
}
