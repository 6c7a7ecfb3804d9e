/*
 * Checks which draft a page query gets back, and when drafts lose their visit ID, stay hidden or
 * are deleted. Before each test, two changed drafts of one kind are stored, one under the empty
 * key and one under an ID number. Tests that store another draft under the same number replace the
 * second of these.
 */
import { beforeEach, expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, initTable, openDatabase } from '@/database/connection'
import type { PageQuery } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getVisitRecordKind } from '../kind'
import { deleteUnchangedDrafts, findDraft, readUnsavedDrafts, storeDraft } from './draft'

const copd = getVisitRecordKind('copd')
const LI = '11010519491231002X'

beforeEach(() => {
  installTestPlatform()
  for (const certNumId of ['', LI]) {
    // `symptoms` is missing from the opened record, so both drafts count as changed.
    const record = { certNumId, symptoms: '1' }
    storeDraft(copd, { open: { isFirst: false, record: { certNumId }, origins: {} }, record })
  }
})

// An empty string means that the draft without a resident was found, whereas `undefined` means no
// draft at all. The lower-case number ends in "x" and matches only because keys are normalized.
it.each<[what: string, query: PageQuery, certNumId: string | undefined]>([
  ['finds a draft without a resident for a new visit without one', { type: 'create' }, ''],
  [
    'finds a resident’s draft for a new visit of the same resident',
    { type: 'create', certNumId: LI.toLowerCase() },
    LI,
  ],
  [
    'finds no draft for a new visit of another resident',
    { type: 'create', certNumId: '110119194803150123' },
    undefined,
  ],
  [
    'finds no draft for a visit that is converted from another one',
    { type: 'switch', data: { certNumId: LI } },
    undefined,
  ],
  ['finds no draft for a copy of a visit', { type: 'create', id: 7 }, undefined],
])('%s', async (_, query, certNumId) => {
  const draft = await findDraft(copd, query)
  expect(draft?.record.certNumId).toBe(certNumId)
})

it('turns a draft into a new visit only if its stored visit is due', async () => {
  await openDatabase()
  await initTable('followUp')
  const openedRecord = { certNumId: LI, followupDate: '2026-12-27' }
  const columns = { type: 4, certNumId: LI, followupDate: null, uploadStatus: '未上传' }
  for (const [id, firstFollowUp] of [
    [7, true],
    [8, false],
  ] as const) {
    // The two rows differ only in `firstFollowUp`: row 7 counts as due, so its draft loses the ID,
    // while row 8 keeps it.
    await addModel('followUp', { id, ...columns, data: JSON.stringify({ firstFollowUp }) })
    // Both rounds store under the same resident, so the second draft replaces the first. Each must
    // therefore be looked up within its own round.
    storeDraft(copd, {
      open: { id, isFirst: true, record: openedRecord },
      record: { ...openedRecord, symptoms: '1' },
    })
    const draft = await findDraft(copd, { type: 'edit', id })
    expect(draft).toMatchObject({ open: { id: firstFollowUp ? undefined : id }, record: openedRecord })
  }
})

it('separates the drafts of doctors who share a tablet', async () => {
  setCachedConfig('loginInfo', { account: 'other' })
  expect([await findDraft(copd, { certNumId: LI }), readUnsavedDrafts()]).toEqual([undefined, []])
  // The account is part of the storage key, so the drafts reappear once the login is empty again.
  setCachedConfig('loginInfo', {})
  expect(readUnsavedDrafts()).toHaveLength(2)
})

it('deletes only drafts without changes when the doctor leaves the tabs', async () => {
  const record = { certNumId: LI }
  // One object serves as both opened and current record, so this draft has no changes.
  storeDraft(copd, { open: { isFirst: false, record }, record })
  deleteUnchangedDrafts()
  expect(await findDraft(copd, { certNumId: LI })).toBeUndefined()
  expect(await findDraft(copd, {})).toMatchObject({ record: { certNumId: '', symptoms: '1' } })
})
