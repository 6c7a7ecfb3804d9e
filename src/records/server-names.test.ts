/*
 * Checks that emptied fields stay empty when a record is translated again, and which of several
 * name keys fills `residentName`.
 */
import { expect, it } from 'vitest'
import { forServer, fromServer } from './server-names'

it('lets nothing come back that a doctor has emptied', () => {
  const visit = fromServer('general', { smoke: '2', nextFollowupDate: '2026-08-06', waistline: '80' })
  expect(visit).toEqual({ smokingStatus: '2', nextFlupDate: '2026-08-06', waistline: '80' })
  const edited = { ...visit, smokingStatus: '', nextFlupDate: '' }
  expect(fromServer('general', edited)).toEqual(edited)
  expect(forServer('general', edited)).toEqual({ ...edited, nextFollowupDate: '' })
})

it('takes the first name that an archive has for the resident’s', () => {
  const archive = { residentName: null, name: '', realName: '李强', userName: 'admin' }
  // `name` is empty and skipped, `realName` fills the gap, and `userName` then finds it filled.
  // All three stay in the record.
  expect(fromServer('profile', archive)).toEqual({ ...archive, residentName: '李强' })
})
