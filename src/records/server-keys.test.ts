/*
 * Runs records through the translation in both directions, using the key maps defined for two
 * kinds, `general` and `profile`.
 */
import { expect, it } from 'vitest'
import { withLocalKeys, withServerKeys } from './server-keys'

it('translates keys without restoring values that the doctor has deleted', () => {
  const visit = withLocalKeys('general', { smoke: '2', nextFollowupDate: '2026-08-06', waistline: '80' })
  expect(visit).toEqual({ smokingStatus: '2', nextFlupDate: '2026-08-06', waistline: '80' })
  const edited = { ...visit, smokingStatus: '', nextFlupDate: '' }
  expect(withLocalKeys('general', edited)).toEqual(edited)
  // An empty string is not undefined, so the emptied date is still sent under the server's key as
  // well.
  expect(withServerKeys('general', edited)).toEqual({ ...edited, nextFollowupDate: '' })
})

it('uses the first name field that isn’t empty as the resident’s name', () => {
  const archive = { residentName: null, name: '', realName: '李强', userName: 'admin' }
  expect(withLocalKeys('profile', archive)).toEqual({ ...archive, residentName: '李强' })
})
