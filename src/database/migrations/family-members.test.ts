/*
 * Writes households through the ordinary database functions and compares the ID numbers that the
 * triggers on `familyFile` leave in `familyMember` after each insert, update and delete.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel, delModel, editRow, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { rebuildTable } from '@/database/rebuild-table'
import { installTestPlatform } from '@/platform/testing'

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

const readMemberIdNumbers = async () => {
  const rows = await sqlModel<{ certNumId: string }>('SELECT certNumId FROM familyMember ORDER BY certNumId')
  return rows.map(({ certNumId }) => certNumId)
}
const createHouseholdData = (...certNumIds: unknown[]) =>
  JSON.stringify({ familyMemberList: certNumIds.map((certNumId) => ({ certNumId })) })

it('updates the list of household members after every write', async () => {
  await addModel('familyFile', {
    id: 1,
    headCertNum: '11x',
    data: createHouseholdData('11X', ' 12 ', '', null),
  })
  await addModel('familyFile', { id: 2, headCertNum: '21', data: 'not JSON' })
  // The head's `11x` and the member's `11X` yield the same two spellings, each stored once. ` 12 `
  // is trimmed, empty and null numbers are skipped, and a household with unreadable data still
  // contributes its head.
  expect(await readMemberIdNumbers()).toEqual(['11X', '11x', '12', '21'])

  expect(await editRow('familyFile', 1, { data: createHouseholdData('13') })).toBe(1)
  expect(await readMemberIdNumbers()).toEqual(['11X', '11x', '13', '21'])
  await editRow('familyFile', 2, { headCertNum: '22' })
  await delModel('familyFile', 'id = 1')
  expect(await readMemberIdNumbers()).toEqual(['22'])

  // The rebuilt table must still have its triggers, or the next write wouldn't bring `23` into the
  // list.
  await rebuildTable('familyFile')
  await addModel('familyFile', { id: 2, headCertNum: '23', data: '{"familyMemberList":null}' })
  expect(await readMemberIdNumbers()).toEqual(['23'])
})
