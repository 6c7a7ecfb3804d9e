/*
 * Checks that generated row IDs never collide with stored rows when the clock runs behind or
 * stands still.
 */
import { expect, it, vi } from 'vitest'
import { generateLocalRowId } from '@/common/row-ids'
import { installTestPlatform } from '@/platform/testing'
import { addModel, sqlModel } from './connection'
import { prepareDatabase } from './ready'

it('generates row IDs that no row has, even after the clock was set back', async () => {
  installTestPlatform()
  await prepareDatabase()
  // The ID lies an hour ahead of the clock, like a row written before the clock was set back.
  await addModel('profile', [{ id: Date.now() + 3_600_000 }, { residentName: '王秀英' }])
  await prepareDatabase()
  const [lastRow] = await sqlModel<{ id: number }>('SELECT max(id) AS id FROM profile')
  expect(generateLocalRowId()).toBe(lastRow!.id + 1)
})

it('generates a unique row ID for a record without one', async () => {
  // With the date frozen, the clock alone would repeat IDs, and a repeated primary key makes an
  // insert throw.
  vi.useFakeTimers({ toFake: ['Date'] })
  installTestPlatform()
  await prepareDatabase()
  await addModel('profile', { id: generateLocalRowId() })
  await addModel('profile', { residentName: '王秀英' })
  await addModel('profile', [{ id: generateLocalRowId() }, { residentName: '王芳' }])
  await addModel('profile', { id: generateLocalRowId() })
  vi.useRealTimers()
})
