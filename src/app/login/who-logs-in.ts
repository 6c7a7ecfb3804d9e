import { recentAccounts } from '@/api/known-accounts'
import { getLoginInfo } from '@/config/cache'
import { hasDownloadedGrids } from '@/sync/merge/seen'

/**
 * Who logs in after a synchronisation. In some places each doctor synchronises with an own account, in others all do with
 * one that nobody works with, or with that of a colleague: what is written then mustn't go up in its owner's name.
 * Answers that account, the one that stands in the login form, or nobody's.
 */
export function getAccountToLogIn(synchronised: string, standing: string): string {
  const { account: last = '' } = getLoginInfo()
  const worksHere = (account: string) => recentAccounts.all().some((known) => known.account === account)
  const doctor = worksHere(standing) ? standing : last
  if (!doctor || doctor === synchronised) return synchronised
  const isShared = !worksHere(synchronised) && hasDownloadedGrids(synchronised)
  if (hasDownloadedGrids(doctor) && !isShared) return synchronised
  // Yesterday's doctor stands there by itself, anybody else was chosen.
  return worksHere(synchronised) && standing === last ? '' : standing
}
