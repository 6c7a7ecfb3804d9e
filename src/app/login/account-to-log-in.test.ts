/*
 * Runs getAccountToLogIn through a table of situations after a synchronisation. A case's accounts
 * first become stored state, namely downloaded grids, recent logins and the cached last login,
 * because the function reads these itself. It receives just the synchronisation's account and the
 * form's as arguments.
 */
import { expect, it } from 'vitest'
import { recentAccounts } from '@/api/recent-logins'
import { setCachedConfig } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { saveGridOwners } from '@/sync/merge/seen-records'
import { getAccountToLogIn } from './account-to-log-in'

/**
 * Columns: accounts that have downloaded grids; accounts that have logged in, the latest last; the account in the login
 * form; the account of the synchronisation; the expected account.
 */
it.each([
  ['the first synchronisation on a new device', [], [], '', 'li', 'li'],
  ['a first attempt with a typo', [], [], 'lii', 'li', 'li'],
  ['a single doctor', ['li'], ['li'], 'li', 'li', 'li'],
  ['doctors with their own accounts', ['li', 'chen'], ['chen', 'li'], 'li', 'chen', 'chen'],
  [
    'doctors with their own accounts, and a colleague’s in the form',
    ['li', 'chen'],
    ['chen', 'li'],
    'chen',
    'li',
    'li',
  ],
  ['a doctor with an own account, and a new colleague', ['li'], ['li'], 'li', 'chen', 'chen'],
  ['a shared account', ['office'], ['chen', 'li'], 'li', 'office', 'li'],
  ['a shared account, with another one in the form', ['office'], ['chen', 'li'], 'chen', 'office', 'chen'],
  ['a new shared account', ['office'], ['li'], 'li', 'hospital', 'li'],
  ['a shared account after a doctor’s own account', ['office', 'li'], ['li'], 'li', 'office', 'li'],
  ['a colleague’s account', ['chen'], ['chen', 'li'], 'li', 'chen', ''],
  ['a colleague’s account, with an empty form', ['chen'], ['chen', 'li'], '', 'chen', ''],
  ['a colleague’s account, with another one in the form', ['chen'], ['li', 'chen'], 'li', 'chen', 'li'],
])(
  'selects the account to log in with: %s',
  (_case, downloadingAccounts, loggedInAccounts, formAccount, syncAccount, accountToLogIn) => {
    installTestPlatform()
    // The function asks just whether an account has downloaded grids, so one made-up village is
    // enough. In the case of a shared account, "office" has grids but no login, so "li" stays in
    // the form.
    for (const account of downloadingAccounts) saveGridOwners('profile', account, [`village of ${account}`])
    for (const account of loggedInAccounts) recentAccounts.add({ account, passwordMd5: '', name: '' })
    // Without logins, at(-1) gives undefined. The function then takes an empty text as the last
    // account and returns the account of the synchronisation.
    setCachedConfig('loginInfo', { account: loggedInAccounts.at(-1) })
    expect(getAccountToLogIn(syncAccount, formAccount)).toBe(accountToLogIn)
  },
)
