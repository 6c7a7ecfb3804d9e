/*
 * Runs the household button's handler on a test platform and reads the `id` in the query of the
 * last opened page.
 */
import { expect, it } from 'vitest'
import { addModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { handleGoFamily } from './actions'

it.each([
  ['opens the household of the resident', '11010519491231002x', 7],
  ['opens no household if the ID number is incomplete', '1101', undefined],
])('%s', async (_what, certNumId, id) => {
  installTestPlatform()
  await prepareDatabase()
  // This number ends in a capital X but the row's in a small one, so the match must ignore case.
  await addModel('familyFile', { id: 7, headCertNum: '11010519491231002X' })
  await handleGoFamily({ certNumId })
  expect(platform.navigation.pages().at(-1)?.query.id).toBe(id)
})
