/*
 * Runs `logError` on a test platform and compares the rows that end up in `systemErrorLog`. One
 * error is logged before the database is prepared, then fifty equal rejections follow.
 */
import { expect, it } from 'vitest'
import { sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { logError } from './uncaught'

it('saves uncaught errors, shortened and masked, but only some of many equal ones', async () => {
  installTestPlatform()
  await platform.navigation.open('/list?certNumId=330106195203011234')
  // Not awaited yet, because `logError` waits for the database that the next line prepares.
  const earlyError = logError('app_error', new TypeError(`{"residentName":"王秀英"} ${'x'.repeat(6_000)}`))
  await prepareDatabase()
  await earlyError
  for (let i = 0; i < 50; i++) await logError('promise_reject', { errMsg: 'request:fail' })
  const rows = await sqlModel('SELECT * FROM systemErrorLog ORDER BY id')
  // The early error and three of the fifty equal ones.
  expect(rows).toHaveLength(4)
  expect(rows[0]).toMatchObject({ error_type: 'app_error', page_route: '/list' })
  expect(rows[0]?.error_message).toMatch(/^\{"residentName":"\*\*\*"\} x+$/)
  expect(String(rows[0]?.error_message)).toHaveLength(5_000)
  expect(rows[3]).toMatchObject({ error_message: 'request:fail', stack_trace: '' })
  await platform.sqlite.close('korvel')
  // Passes if the promise resolves although the row can't be saved.
  await logError('app_error', 'without a database')
})
