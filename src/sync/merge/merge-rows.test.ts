/*
 * Merges made-up server records into a prepared test database, then checks both the outcome counts
 * and the rows left behind. Rows are mostly stored as a download would have left them, with single
 * columns overridden or an edit applied to imitate work on the device. Incoming records go through
 * the same toRow conversion as the stored ones, so a difference in a test comes from its data and
 * not from the format. The cases cover how a record finds its row, which side wins, and when a
 * second row has to appear. The shared constants are only spread into new objects, and all state
 * lives in the database.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, editRow, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { parseExactJson } from '@/platform/exact-json'
import { installTestPlatform } from '@/platform/testing'
import { saveCorrectedName } from '@/records/resident-names'
import type { StoredRecord } from '@/records/stored-record'
import { type DownloadKind, downloadKinds } from '../download/kinds'
import { toColumns } from '../download/to-rows'
import { saveUploadAttempts } from '../upload-attempts'
import { prepareSyncDedupe } from './duplicates'
import { mergeSyncRows } from './merge-rows'
import { trackReturnedRecords } from './seen-records'

type Table = DownloadKind['entry']['table']

/**
 * The assertion holds only for tables that have a download kind. For another one, the callers
 * would fail on undefined.
 */
const getDownloadKind = (table: Table) => downloadKinds.find(({ entry }) => entry.table === table)!
const toRow = (table: Table, record: StoredRecord) => getDownloadKind(table).lists[0]!.toRow(record)

/**
 * Passes no isDeletedOnServer, so the default applies and no stored record counts as deleted on
 * the server. Tests that need that knowledge call mergeSyncRows themselves. The conversion to rows
 * runs on every call, under the time zone set at that moment.
 */
const merge = (table: Table, ...records: StoredRecord[]) =>
  mergeSyncRows(
    getDownloadKind(table).entry,
    records.map((record) => toRow(table, record)),
  )

/** Stores a record as if it had been downloaded, except for the given columns. */
const addStoredRow = (table: Table, record: StoredRecord, columns: object = {}) =>
  addModel(table, { ...toRow(table, record), ...columns })

/**
 * Includes soft-deleted rows, so a test sees these as well. Sorting by id makes the order
 * predictable: rows stored earlier come before the ones that a merge inserts.
 */
const readRows = async (table: Table) =>
  (await sqlModel(`SELECT * FROM ${table} ORDER BY id`)).map((row) => ({
    ...row,
    data: JSON.parse(String(row.data)),
  }))

const idNumber = '330106195203080016'
/**
 * Has no weight and no resident name, so a case that adds one of them creates exactly that
 * difference.
 */
const visit = { id: '7', certNumId: idNumber, followupDate: '2026-05-01', updateTime: '2026-05-01 09:00:00' }
const resident = { certNumId: idNumber, residentName: '王秀英' }
const otherResident = { certNumId: '33010619610914003X', residentName: '李强' }
const UNSENT = { uploadStatus: '未上传' }

// The platform has to be installed before the database is prepared. Many tests compare the whole
// content of a table, so they depend on starting without rows of an earlier test.
beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

it('distinguishes identifiers that differ only in their last digit', async () => {
  // Both identifiers are above 2^53, where a JavaScript number can't hold every integer. Plain
  // JSON.parse would round them to the same value, and the two archives would become one.
  const records = ['1734567890123456788', '1734567890123456789'].map(
    (id) => parseExactJson(`{"id": ${id}, "certNumId": "", "updateTime": "2026-05-01"}`) as StoredRecord,
  )
  await merge('profile', ...records)
  // The second merge has to find the right row for both records. If the identifiers were equal,
  // the records would share a row, and one would keep overwriting the other.
  expect(await merge('profile', ...records)).toMatchObject({ unchanged: 2 })
  // The data was read with JSON.parse, which would round a bare number, so this also requires that
  // the stored JSON keeps the identifier as text.
  expect(await readRows('profile')).toMatchObject(records.map(({ id }) => ({ itemId: id, data: { id } })))
})

// Some cases differ in one value only. With a revert time of 1, long before the visit's updateTime
// of 2026-05-01, the local weight of 61 stays; with a revert on 2026-05-02, the server's 60 wins.
// If the server names another resident, serverData decides: if it still has the local resident,
// the server has reassigned the visit, and the edit moves to a row without identifier; if it
// already has the server's resident, the correction was made here, and the row keeps identifier 7.
it.each([
  {
    what: 'keeps an edited visit as it is',
    local: { ...visit, weight: '61' },
    columns: UNSENT,
    server: { ...visit, weight: '60' },
    result: { kept: 1 },
    rows: [{ uploadStatus: '未上传', data: { weight: '61' } }],
  },
  {
    what: 'sets a reverted visit to uploaded when the server returns it again',
    local: visit,
    columns: { ...UNSENT, syncOrphanRevertedToNotUploadedAt: 1 },
    server: visit,
    result: { kept: 1 },
    rows: [{ uploadStatus: '已上传', syncOrphanRevertedToNotUploadedAt: null }],
  },
  {
    what: 'overwrites a reverted visit with the changes of a colleague',
    local: { ...visit, weight: '61' },
    columns: { ...UNSENT, syncOrphanRevertedToNotUploadedAt: Date.parse('2026-05-02T01:00Z') },
    server: { ...visit, weight: '60' },
    result: { updated: 1 },
    rows: [{ uploadStatus: '已上传', syncOrphanRevertedToNotUploadedAt: null, data: { weight: '60' } }],
  },
  {
    what: 'keeps a reverted visit that was edited afterwards',
    local: { ...visit, weight: '61' },
    columns: { ...UNSENT, syncOrphanRevertedToNotUploadedAt: 1 },
    server: { ...visit, weight: '60' },
    result: { kept: 1 },
    rows: [{ ...UNSENT, data: { weight: '61' } }],
  },
  {
    what: 'gives a visit whose upload got no reply its server identifier',
    local: { ...visit, id: undefined, followupDate: Date.parse('2026-05-01T01:00Z') },
    columns: UNSENT,
    server: visit,
    result: { kept: 1, businessKeyLinked: 1 },
    rows: [{ itemId: 7, uploadStatus: '未上传' }],
  },
  {
    what: 'matches an uploaded visit without a server identifier by its day',
    local: { ...visit, id: undefined, photo: 'a.jpg' },
    columns: {},
    server: visit,
    result: { updated: 1, businessKeyLinked: 1 },
    rows: [{ itemId: 7, data: { photo: 'a.jpg' } }],
  },
  {
    what: 'matches an uploaded visit without a server identifier by the identifier in its record',
    local: { ...visit, photo: 'a.jpg' },
    columns: { itemId: 'null', followupDate: '' },
    server: visit,
    result: { updated: 1, businessKeyLinked: 0 },
    rows: [{ itemId: 7, data: { photo: 'a.jpg' } }],
  },
  {
    what: 'keeps an added signature as unsent',
    local: { ...visit, residentSigna: 'data:image/png;base64,AA' },
    columns: UNSENT,
    server: visit,
    result: { kept: 1 },
    rows: [UNSENT],
  },
  {
    what: 'doesn’t match an edited visit to another one of the same day',
    local: { ...visit, id: '6' },
    columns: UNSENT,
    server: visit,
    result: { inserted: 1 },
    rows: [{ itemId: 6 }, { itemId: 7 }],
  },
  {
    what: 'downloads a deleted visit again if the server still has it',
    local: visit,
    columns: { is_deleted: 1 },
    server: visit,
    result: { inserted: 1 },
    rows: [{ is_deleted: 1 }, { is_deleted: null }],
  },
  {
    what: 'keeps pictures that only the device has when the server has changed the visit',
    local: { ...visit, photo: 'a.jpg', residentSignaImg: 'data:image/png;base64,AA', weight: '61' },
    columns: { reason: 'old', syncOrphanRevertedToNotUploadedAt: 1 },
    server: { ...visit, photo: '', weight: '60' },
    result: { updated: 1 },
    rows: [
      {
        reason: '',
        syncOrphanRevertedToNotUploadedAt: null,
        data: { photo: 'a.jpg', residentSignaImg: 'data:image/png;base64,AA', weight: '60' },
      },
    ],
  },
  {
    what: 'drops the signature when the server has reassigned the visit to another resident',
    local: { ...visit, ...resident, residentSignaImg: 'data:image/png;base64,AA' },
    columns: {},
    server: { ...visit, ...otherResident },
    result: { updated: 1 },
    rows: [{ data: expect.not.objectContaining({ residentSignaImg: expect.anything() }) }],
  },
  {
    what: 'keeps an edit with its resident when the server has reassigned the visit to another one',
    local: { ...visit, ...resident, weight: '61' },
    columns: { ...UNSENT, serverData: JSON.stringify({ ...visit, ...resident }) },
    server: { ...visit, ...otherResident },
    result: { inserted: 1 },
    rows: [
      { itemId: null, ...UNSENT, data: expect.toSatisfy(({ id, weight }) => !id && weight === '61') },
      { itemId: 7, data: { ...visit, ...otherResident } },
    ],
  },
  {
    what: 'keeps the server identifier of a visit whose resident was corrected on this device',
    local: { ...visit, ...resident },
    columns: { ...UNSENT, serverData: JSON.stringify({ ...visit, ...otherResident }) },
    server: { ...visit, ...otherResident },
    result: { kept: 1 },
    rows: [{ itemId: 7, ...UNSENT, data: resident }],
  },
])('merges a downloaded visit: $what', async ({ local, columns, server, result, rows }) => {
  // The columns override the converted row but not its data, so a case can make the two disagree,
  // such as an itemId of 'null' beside an identifier of 7 in the record.
  await addStoredRow('followUp', local, columns)
  expect(await merge('followUp', server)).toMatchObject(result)
  const stored = await readRows('followUp')
  // Pins the number of rows, because a wrong match shows up as a row too many or too few.
  expect(stored).toHaveLength(rows.length)
  expect(stored).toMatchObject(rows)
})

// With two candidates, linking would be a guess that could give the identifier to the wrong visit.
// Neither is touched, which is why kept is 0, and the record gets a row of its own.
it('inserts a downloaded visit if two unsent visits of that day could match it', async () => {
  for (const weight of ['60', '61'])
    await addStoredRow('followUp', { ...visit, id: undefined, weight }, UNSENT)
  expect(await merge('followUp', visit)).toMatchObject({ inserted: 1, kept: 0, businessKeyLinked: 0 })
})

const contract = { certNumId: idNumber, contractDocId: 'D1', residentName: '王秀英' }
const headCertNum = '33010619610914002X'

// The other resident's contract has the same document and signing time and comes first. A match
// that ignored the resident would therefore take identifier 5 for the local row.
it('links a contract whose upload got no reply to the same resident’s contract on the server', async () => {
  const sent = { ...contract, signaTime: '2026-05-01' }
  await addStoredRow('personSign', sent, { ...UNSENT, id: 1 })
  // The attempt refers to the row by its id, so the row is stored with a fixed id of 1. The merge
  // reads these attempts to recognise a version that was sent without a reply.
  await saveUploadAttempts('personSign', [{ id: 1, sent, fields: ['contractDocId', 'signaTime'] }])
  await merge('personSign', { ...sent, ...otherResident, id: '5' }, { ...sent, id: '6' })
  // Here itemId is expected as text, but in followUp as a number. The comparison doesn't convert,
  // so the types in the expectations matter.
  expect(await readRows('personSign')).toMatchObject([
    { id: 1, itemId: '6', certNumId: idNumber },
    { itemId: '5', certNumId: otherResident.certNumId },
  ])
})

it.each<{ what: string; table: Table; records: StoredRecord[] }>([
  {
    what: 'contracts of residents without an ID number',
    table: 'personSign',
    records: ['李小宝', '王小贝'].map((residentName) => ({ residentName, signaTime: '2026-05-01' })),
  },
  {
    what: 'contracts that a resident signed on one day',
    table: 'personSign',
    records: ['09:00:00', '15:00:00'].map((time) => ({ ...contract, signaTime: `2026-05-01 ${time}` })),
  },
  {
    what: 'households with the same head',
    table: 'familyFile',
    records: ['6', '8'].map((id) => ({ id, headCertNum, updateTime: '2026-05-01' })),
  },
])('stores $what separately', async ({ table, records }) => {
  await merge(table, ...records)
  // Merging the same records again must lead each one back to its own row. The contracts have no
  // server identifier, so this works only if their other values tell them apart.
  expect(await merge(table, ...records)).toMatchObject({ unchanged: records.length })
  // The search for duplicates has to agree with the merge. Otherwise, it would join rows that the
  // merge has deliberately kept separate.
  expect(await prepareSyncDedupe(getDownloadKind(table).entry)).toEqual([])
  expect(await readRows(table)).toMatchObject(records.map((data) => ({ data })))
})

// Only the first number is a correction. The second already belongs to the other archive, the
// third is masked although it has 18 characters, and in the last case the name changes together
// with the number.
it.each([
  { to: headCertNum, expected: headCertNum },
  { to: otherResident.certNumId, expected: idNumber },
  { to: '3301061952****0016', expected: idNumber },
  // The archive's identifier belongs to another resident now.
  { to: headCertNum, residentName: '赵大明', expected: idNumber },
])(
  'has the ID number $expected in unsent visits after the archive’s was changed to $to',
  async ({ to, residentName = resident.residentName, expected }) => {
    // The second archive is needed for the case in which the first one receives a number that is
    // already taken.
    await merge('profile', { id: '1', ...resident }, { id: '2', ...otherResident })
    // This visit counts as uploaded, so it must keep the old number: the correction is limited to
    // unsent records.
    await merge('followUp', { ...visit, certNumId: idNumber })
    await addStoredRow('followUp', { ...resident, followupDate: '2026-05-03' }, UNSENT)
    // Has the same ID number by mistake, but belongs to another resident.
    await addStoredRow(
      'followUp',
      { ...resident, residentName: '王小宝', followupDate: '2026-05-04' },
      UNSENT,
    )
    // The archive is found by its identifier 1, since its ID number is the very value that
    // changes.
    await merge('profile', { id: '1', residentName, certNumId: to })
    expect(await readRows('followUp')).toMatchObject([
      { certNumId: idNumber, uploadStatus: '已上传' },
      { certNumId: expected, ...UNSENT, data: { certNumId: expected } },
      { certNumId: idNumber, ...UNSENT, data: { certNumId: idNumber, residentName: '王小宝' } },
    ])
  },
)

// The ID number stays the same here, so this covers the check that compares names, which applies
// to the profile table only. The visit stays unsent, and both its column and its data get the new
// name.
it('corrects the name in unsent visits when a colleague has corrected it in the archive', async () => {
  await merge('profile', { id: '1', ...resident })
  await addStoredRow('followUp', { ...resident, followupDate: '2026-05-03' }, UNSENT)
  const residentName = '王秀兰'
  await merge('profile', { id: '1', ...resident, residentName })
  expect(await readRows('followUp')).toMatchObject([{ ...UNSENT, residentName, data: { residentName } }])
})

it('merges an unchanged record again if any column of its row has changed', async () => {
  await merge('followUp', visit)
  // Changes a column behind the back of the merge, while the record in data stays the same. The
  // quoted question mark is plain text and not a placeholder.
  await runQueuedSqliteWriteStatement("UPDATE followUp SET residentName = '?'")
  expect(await merge('followUp', visit)).toMatchObject({ updated: 1 })
  // The record has no resident name, so the merge sets the column back to empty.
  expect(await readRows('followUp')).toMatchObject([{ residentName: '' }])

  const journaled = (await journal.readOps()).length
  // Without a digest, the row must still be recognised as equal by its content.
  await runQueuedSqliteWriteStatement('UPDATE followUp SET digest = NULL')
  expect(await merge('followUp', visit)).toMatchObject({ unchanged: 1 })
  // Only inserted and updated rows are logged. Rows with the outcome 'unchanged' are written
  // without the journal, so its length stays the same.
  expect(await journal.readOps()).toHaveLength(journaled)
})

// Midnight in Tokyo is 15:00 UTC on the day before, midnight at +08:00 is 16:00 UTC. The same text
// therefore gives a timestamp one hour later in the second merge, which has to run after the stub
// is removed. The test expects the regular time zone to be +08:00.
it('updates the dates of unchanged records after the device’s time zone was corrected', async () => {
  const visitWithTime = { ...visit, followupDate: '2026-05-01 00:00:00' }
  vi.stubEnv('TZ', 'Asia/Tokyo')
  await merge('followUp', visitWithTime)
  vi.unstubAllEnvs()
  expect(await merge('followUp', visitWithTime)).toMatchObject({ updated: 1 })
  expect(await readRows('followUp')).toMatchObject([
    { followupDate: Date.parse('2026-05-01T00:00:00+08:00') },
  ])
})

const colleagueGrid = { divisionId: 'g2' }

// The server returns only household 9 in all three cases. If 8 is in the doctor's own grid, its
// absence means that it's gone, and its row becomes 9. If it's in a colleague's grid, or was there
// according to serverData, its absence proves nothing, so both rows stay.
it.each([
  ['the server no longer has the first one', {}, ['9']],
  ['the first one is in a colleague’s grid', colleagueGrid, ['8', '9']],
  [
    'the first one was moved here from a colleague’s grid, but not uploaded',
    { ...UNSENT, serverData: JSON.stringify(colleagueGrid) },
    ['8', '9'],
  ],
])(
  'decides after the last page how to merge a second household of a head if %s',
  async (_what, columns, expected) => {
    const { entry } = getDownloadKind('familyFile')
    const firstHousehold = { headCertNum, divisionId: 'g1' }
    await addStoredRow('familyFile', { ...firstHousehold, id: '8', remark: '养狗' }, columns)
    const seenRecords = trackReturnedRecords(entry)
    const page = [toRow('familyFile', { ...firstHousehold, id: '9' })]
    // The page has to be added before it's merged, so that its own records count as returned.
    seenRecords.add(page)
    const { postponed } = await mergeSyncRows(entry, page, seenRecords.isDeletedOnServer)
    // Household 8 might still be on a later page, so the record is handed back without being
    // stored.
    expect(postponed).toMatchObject(page)
    // From here on, a household that was on no page can count as deleted, so the same function
    // gives a different answer in the second merge.
    seenRecords.end(true)
    await mergeSyncRows(entry, postponed, seenRecords.isDeletedOnServer)
    expect(await readRows('familyFile')).toMatchObject(expected.map((itemId) => ({ itemId })))
  },
)

const members = [{ residentName: '王秀英' }, { residentName: '李强' }]
const household = {
  id: '8',
  headCertNum,
  fuelType: '1',
  drnkWater: '1',
  familyMemberList: members,
  contractFormList: [{ no: 'JT1', signaTime: '2025-05-01 00:00:00' }],
}
const [firstContract] = household.contractFormList
const newContract = { modStat: '2', signaTime: '2026-05-02 00:00:00' }
/**
 * The contract has the same signing time but a new number, so it has to be taken as a change to
 * the first contract and not as a second one.
 */
const serverChanges = { fuelType: '3', contractFormList: [{ ...firstContract, no: 'JT2' }] }
const newborn = { residentName: '李小宝' }

// An edited household is merged field by field. With fuelType 1 at first, 2 on the device and 3 on
// the server, the device wins; drnkWater was changed only here and stays 2; the contract number
// was changed only on the server and becomes JT2. Lost members stop all of this: the row stays as
// it was, even the fuelType, until the doctor has decided.
it.each<{ what: string; edit?: StoredRecord; server: StoredRecord; expected: StoredRecord; asks?: true }>([
  { what: 'takes over the server’s changes', server: serverChanges, expected: serverChanges },
  {
    what: 'keeps an edit, and takes over the server’s other changes',
    edit: { drnkWater: '2', fuelType: '2' },
    server: serverChanges,
    expected: { ...serverChanges, drnkWater: '2', fuelType: '2' },
  },
  {
    what: 'keeps a contract signed on this device, and adds a member from the server',
    edit: { contractFormList: [newContract, firstContract] },
    server: { familyMemberList: [...members, newborn] },
    expected: { contractFormList: [newContract, firstContract], familyMemberList: [...members, newborn] },
  },
  {
    what: 'takes over a new head from the server',
    server: { headCertNum: idNumber },
    expected: { headCertNum: idNumber },
  },
  {
    what: 'keeps a new head that was chosen on this device',
    edit: { headCertNum: idNumber },
    server: serverChanges,
    expected: { ...serverChanges, headCertNum: idNumber },
  },
  {
    what: 'asks the doctor if the server has lost members',
    server: { ...serverChanges, familyMemberList: members.slice(1) },
    expected: household,
    asks: true,
  },
  {
    what: 'asks the doctor also if the household was edited',
    edit: { fuelType: '2', familyMemberList: [...members, newborn] },
    server: { familyMemberList: members.slice(1) },
    expected: { fuelType: '2', familyMemberList: [...members, newborn] },
    asks: true,
  },
])('merges an uploaded household: $what', async ({ edit, server, expected, asks }) => {
  await addStoredRow('familyFile', household, { id: 1 })
  // Goes through editRow instead of overriding columns, so that the row also gets the serverData
  // that an edit leaves behind.
  if (edit) await editRow('familyFile', 1, toColumns('familyFile', { ...household, ...edit }))
  const { memberShrinkConflicts } = await merge('familyFile', { ...household, ...server })
  expect(memberShrinkConflicts).toHaveLength(asks ? 1 : 0)
  const stored = await readRows('familyFile')
  expect(stored).toMatchObject([{ headCertNum: expected.headCertNum ?? headCertNum, data: expected }])
  // An edited household keeps its upload status. What marks the edit is serverData, which must
  // survive the merge and must not appear in a household without an edit.
  expect(stored).toMatchObject([{ uploadStatus: '已上传', serverData: edit ? expect.any(String) : null }])
  // A repeated download must settle: the second merge changes nothing, not even after a conflict,
  // and the rows are equal in all columns.
  expect(await merge('familyFile', { ...household, ...server })).toMatchObject({ inserted: 0, updated: 0 })
  expect(await readRows('familyFile')).toEqual(stored)
})

// The server still lists the removed member under the old name, while this device knows a
// corrected one. If the two names weren't recognised as the same person, the member would look new
// on the server and come back.
it('doesn’t add a removed member again after the member’s name was corrected', async () => {
  const householdOfTwo = { ...household, familyMemberList: [resident, otherResident] }
  await addStoredRow('familyFile', householdOfTwo, { id: 1 })
  const householdOfOne = { ...householdOfTwo, familyMemberList: [resident] }
  await editRow('familyFile', 1, toColumns('familyFile', householdOfOne))
  saveCorrectedName(otherResident.certNumId, otherResident.residentName, '李刚')
  await merge('familyFile', householdOfTwo)
  expect(await readRows('familyFile')).toMatchObject([{ data: { familyMemberList: [resident] } }])
})

it('links a household to the one that the server has created for its former head', async () => {
  // The member with relationship '02' is the head in both households: the son on this device, the
  // father on the server.
  const [father, son] = [resident, otherResident].map((person, i) => ({
    ...person,
    relationship: i ? '02' : '',
  }))
  const localHousehold = { headCertNum: otherResident.certNumId, familyMemberList: [son, father] }
  await addStoredRow('familyFile', { ...localHousehold, id: '' }, UNSENT)
  const createdHousehold = { id: '8', houseNum: 'H8', headCertNum: idNumber }
  await merge('familyFile', { ...createdHousehold, familyMemberList: [{ ...father, relationship: '02' }] })
  // Only the identifier and the house number come from the server. The head and members chosen
  // here stay, and the row is still unsent.
  expect(await readRows('familyFile')).toMatchObject([
    { ...UNSENT, itemId: '8', houseNum: 'H8', headCertNum: otherResident.certNumId, data: localHousehold },
  ])
})

it.each([
  ['unchanged', undefined],
  ['edited', { drnkWater: '2' }],
])(
  'keeps households apart that have swapped their identifiers on the server, one of them %s',
  async (_what, edit) => {
    // Takes the identifier out, so that both households can be stored and returned with different
    // ones.
    const { id, ...household1 } = {
      ...household,
      headCertNum: idNumber,
      familyMemberList: [resident, newborn],
    }
    const household2 = {
      ...household1,
      headCertNum: otherResident.certNumId,
      familyMemberList: [otherResident, {}],
    }
    await addStoredRow('familyFile', { ...household1, id: '8' }, { id: 1 })
    await addStoredRow('familyFile', { ...household2, id: '9' }, { id: 2 })
    if (edit) await editRow('familyFile', 1, toColumns('familyFile', { ...household1, ...edit, id: '8' }))
    // Matching by identifier alone would compare each household with the members of the other one,
    // and so report lost members or mix up the data.
    const { memberShrinkConflicts } = await merge(
      'familyFile',
      { ...household1, id: '9' },
      { ...household2, id: '8' },
    )
    expect([memberShrinkConflicts, await prepareSyncDedupe(getDownloadKind('familyFile').entry)]).toEqual([
      [],
      [],
    ])
    // Leaves out deleted rows, since only the remaining ones matter here. IS NOT also keeps rows
    // where is_deleted is NULL, which a plain <> would drop.
    const stored = await sqlModel(
      'SELECT itemId, data FROM familyFile WHERE is_deleted IS NOT 1 ORDER BY itemId',
    )
    // The content follows the head and not the identifier: the first household, with its edit if
    // it has one, is now 9.
    expect(stored.map(({ itemId, data }) => [itemId, JSON.parse(String(data))])).toMatchObject([
      ['8', household2],
      ['9', { ...household1, ...edit }],
    ])
  },
)
