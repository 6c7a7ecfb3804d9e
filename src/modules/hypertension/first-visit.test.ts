/** Saves a resident’s first visit, which replaces the due one and creates a special archive. */
import { describe, expect, it } from 'vitest'
import { addModel, findModel } from '@/database/connection'
import { markSpecialArchivesSent, readSpecialArchives } from '@/database/special-archives'
import type { FormRecord } from '@/forms/types'
import { platform } from '@/platform'
import { useAppStore } from '@/store/app'
import {
  addVisit,
  completeVisit,
  LI,
  NEW_VISIT_DATES,
  openPage,
  readRows,
  TIME_ZONES,
  useEarlierVisits,
  useStoredVisit,
  ZHANG,
} from './testing'

// Date.parse reads a date without a time as midnight UTC, while the form works with calendar days.
// Running in several zones reveals a day that shifts in the conversion.
describe.each(TIME_ZONES)('in %s', (zone) => {
  useEarlierVisits(zone)

  // The due visit is reached by its row for editing, by its row for creating, or through the
  // resident alone. All three must behave alike.
  it.each([
    { type: 'edit', id: 9 },
    { type: 'create', id: 9 },
    { type: 'create', ...ZHANG },
  ])('replaces the due visit with the first visit if the page was opened with %o', async (query) => {
    // The marker firstFollowUp and the missing visit date make this row a due visit. Its class 05
    // differs from the 06 in the profile below, so the saved value shows which source was used.
    const dueVisit = { ...ZHANG, flupDocId: 'D3', specPopClass: '05', firstFollowUp: true }
    const columns = { uploadStatus: '未上传', followupDate: null, nextFlupDate: Date.parse('2024-03-01') }
    await addVisit(9, dueVisit, columns)
    // The resident’s disease has changed since the due visit was created.
    await addModel('profile', { ...ZHANG, id: 1, specPopClass: '06' })
    const visit = await openPage(query)
    expect(visit.record).toMatchObject({
      ...NEW_VISIT_DATES,
      ...ZHANG,
      flupDocId: 'D3',
      checkDate: '2024-03-05',
    })
    // Even the query with type edit opens a new visit here, because a due visit has no stored
    // content to edit.
    expect(visit.isEditing.value).toBe(false)
    expect(visit.history.visits.value).toEqual([])
    visit.form.fill({ ...completeVisit, ...NEW_VISIT_DATES, ...ZHANG })
    await visit.save()
    const storedRows = await findModel<{ data: string }>('followUp', 'certNumId = ?', [ZHANG.certNumId])
    // Matching against an array of one element also checks the length, so a due row left beside
    // the new visit would fail the test.
    expect(storedRows).toMatchObject([{ followupDate: Date.parse('2024-03-05'), uploadStatus: '未上传' }])
    const savedVisit = JSON.parse(storedRows[0]!.data)
    // The class comes from the current profile, and the marker of a due visit must be gone.
    expect([savedVisit.specPopClass, savedVisit.firstFollowUp]).toEqual(['06', undefined])
    expect(readSpecialArchives('gxyMindList')).toMatchObject([ZHANG])
  })

  it('treats an uploaded visit without a date as a stored visit, not as a due one', async () => {
    // Marker and missing date equal those of a due visit. The difference is the ID S9, in the data
    // and in the itemId column.
    const uploadedVisit = { ...ZHANG, id: 'S9', firstFollowUp: true, followupDate: null }
    await addVisit(9, uploadedVisit, { itemId: 'S9', followupDate: null })
    expect((await openPage({ type: 'edit', id: 9 })).isEditing.value).toBe(true)
  })
})

describe('with a stored visit', () => {
  const testPlatform = useStoredVisit()

  it('creates a special archive with the first visit, and keeps the doctor’s changes to it when the visit is saved again', async () => {
    const visit = await openPage({ type: 'create', ...ZHANG })
    visit.form.fill({ ...completeVisit, ...ZHANG, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    const readArchives = () => JSON.parse(platform.storage.get('gxyMindList') as string) as FormRecord[]
    expect(readArchives()).toMatchObject([
      { ...ZHANG, systolicPress: '130', checkoutSrc: '1', uploadStatus: '2' },
    ])

    // The empty createPer is deliberate: a value that the doctor emptied must survive as well,
    // although the next save runs with a doctor signed in.
    const editedValues = { checkoutSrc: '3', familyHistroy: '父亲', createName: '李国栋', createPer: '' }
    platform.storage.set('gxyMindList', [{ ...readArchives()[0], ...editedValues }])
    useAppStore().userInfo = { doctorInfo: { name: '陈医生', doctorNo: 'D1' } }
    // The pressure is the one value changed in the visit itself, so the archive must follow it
    // from 130 to 135 while the edited values stay.
    visit.record.systolicPress = '135'
    await visit.save()
    expect(readArchives()).toMatchObject([{ ...ZHANG, systolicPress: '135', ...editedValues }])
  })

  it('creates no special archive for a resident with earlier visits, even if the form was opened without a resident', async () => {
    // The empty query names no resident, so LI becomes known only through the fill. The two rows
    // expected below are LI's stored visit and this new one.
    const visit = await openPage({})
    visit.form.fill({ ...completeVisit, ...LI, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    expect(await readRows()).toHaveLength(2)
    expect(platform.storage.get('gxyMindList')).toBeUndefined()
  })

  it('creates no special archive if the doctor cancels the change of the resident', async () => {
    const visit = await openPage({ type: 'edit', id: 1 })
    visit.form.fill({ certNumId: ZHANG.certNumId })
    // The answer has to be queued before createSpecialArchive asks its question.
    testPlatform.feedback.answers = ['cancel']
    await visit.createSpecialArchive?.()
    expect(platform.storage.get('gxyMindList')).toBeUndefined()
    // Cancelling also puts back the former ID number, not just the archive.
    expect(visit.record.certNumId).toBe(LI.certNumId)
  })

  it('replaces an uploaded special archive only if the doctor asks for it', async () => {
    // Marking the archive as sent before the visit exists makes the save treat it as already
    // uploaded.
    markSpecialArchivesSent('gxyMindList', [ZHANG.certNumId])
    const visit = await openPage({ type: 'create', ...ZHANG })
    visit.form.fill({ ...completeVisit, ...ZHANG, followupDate: '2024-03-05', nextFlupDate: '2024-06-05' })
    await visit.save()
    // The save alone must not create a new archive. The explicit call below does, and its message
    // mentions the uploaded one.
    expect(readSpecialArchives('gxyMindList')).toEqual([])
    await visit.createSpecialArchive?.()
    expect(readSpecialArchives('gxyMindList')).toMatchObject([ZHANG])
    expect(testPlatform.feedback.toasts.at(-1)).toContain('平台上已有这份专档')
  })

  it('corrects the ID number in the special archive together with the visit', async () => {
    // Keeps just the first 15 characters, so the first save stores visit and archive under a wrong
    // number.
    const residentWithTypo = { ...ZHANG, certNumId: ZHANG.certNumId.slice(0, 15) }
    const visit = await openPage({ type: 'create', ...residentWithTypo })
    visit.form.fill({
      ...completeVisit,
      ...residentWithTypo,
      followupDate: '2024-03-05',
      nextFlupDate: '2024-06-05',
    })
    await visit.save()
    visit.form.fill(ZHANG)
    // Answers that the new number belongs to the same person. The archive must then move to the
    // full number, leaving no second entry under the short one.
    testPlatform.feedback.answers = ['same']
    await visit.save()
    expect(JSON.parse(platform.storage.get('gxyMindList') as string)).toMatchObject([ZHANG])
  })
})
