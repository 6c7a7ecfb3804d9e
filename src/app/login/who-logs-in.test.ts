/*
 * Checks which account getAccountToLogIn proposes after a synchronisation, with one row for each
 * situation. The accounts of a row are written to the stores that the function reads: grid owners,
 * recent logins and the cached login. The expected value is an account, or an empty text if the
 * doctor has to enter one.
 */
import { expect, it } from 'vitest'
import { recentAccounts } from '@/api/known-accounts'
import { setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { saveGridOwners } from '@/sync/merge/seen'
import { getAccountToLogIn } from './who-logs-in'

/** Before, with whose account the villages came, who has logged in, the latest last, and who stands in the login form. */
it.each([
  ['the first on a new device', [], [], '', 'li', 'li'],
  ['after a first attempt with a slip', [], [], 'lii', 'li', 'li'],
  ['the only doctor', ['li'], ['li'], 'li', 'li', 'li'],
  ['own accounts', ['li', 'chen'], ['chen', 'li'], 'li', 'chen', 'chen'],
  ['own accounts, and the popup was changed', ['li', 'chen'], ['chen', 'li'], 'chen', 'li', 'li'],
  ['own accounts, a new colleague', ['li'], ['li'], 'li', 'chen', 'chen'],
  ['a shared account', ['office'], ['chen', 'li'], 'li', 'office', 'li'],
  ['a shared account, and a colleague was chosen', ['office'], ['chen', 'li'], 'chen', 'office', 'chen'],
  ['another shared account', ['office'], ['li'], 'li', 'hospital', 'li'],
  ['a shared account, once replaced by an own', ['office', 'li'], ['li'], 'li', 'office', 'li'],
  ['a colleague’s account', ['chen'], ['chen', 'li'], 'li', 'chen', ''],
  ['a colleague’s account, a second time', ['chen'], ['chen', 'li'], '', 'chen', ''],
  ['a colleague’s account, and somebody was chosen', ['chen'], ['li', 'chen'], 'li', 'chen', 'li'],
])('%s', (_case, brought, loggedIn, standing, synchronised, expected) => {
  installTestPlatform()
  for (const account of brought) saveGridOwners('profile', account, [`village of ${account}`])
  for (const account of loggedIn) recentAccounts.add({ account, passwordMd5: '', name: '' })
  setCachedConfig('loginInfo', { account: loggedIn.at(-1) })
  // In the row of a colleague's account, "chen" has logged in before and "li" has no grids. The
  // form holds the last account, "li", so the result is empty. In the final row the last account
  // is "chen", so "li" was chosen on purpose and stays.
  expect(getAccountToLogIn(synchronised, standing)).toBe(expected)
})
