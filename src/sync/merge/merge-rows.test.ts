import { beforeEach, expect, it, vi } from 'vitest'
import { addModel, editRow, sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { runQueuedSqliteWriteStatement } from '@/database/write-queue'
import { parseExactJson } from '@/platform/exact-json'
import { installTestPlatform } from '@/platform/testing'
import { saveCorrectedName } from '@/records/people'
import type { StoredRecord } from '@/records/stored'
import { type DownloadKind, downloadKinds } from '../download/kinds'
import { toColumns } from '../download/to-rows'
import { saveUploadAttempts } from '../unanswered'
import { prepareSyncDedupe } from './duplicates'
import { mergeSyncRows } from './merge-rows'
import { trackSeenRecords } from './seen'

type Table = DownloadKind['entry']['table']

const kindOf = (table: Table) => downloadKinds.find(({ entry }) => entry.table === table)!
const toRow = (table: Table, record: StoredRecord) => kindOf(table).lists[0]!.toRow(record)

const merge = (table: Table, ...records: StoredRecord[]) =>
  mergeSyncRows(
    kindOf(table).entry,
    records.map((record) => toRow(table, record)),
  )

/** A stored row with the record, and the columns that differ from a downloaded one. */
const store = (table: Table, record: StoredRecord, columns: object = {}) =>
  addModel(table, { ...toRow(table, record), ...columns })

const read = async (table: Table) =>
  (await sqlModel(`SELECT * FROM ${table} ORDER BY id`)).map((row) => ({
    ...row,
    data: JSON.parse(String(row.data)),
  }))

const resident = '330106195203080016'
const visit = { id: '7', certNumId: resident, followupDate: '2026-05-01', updateTime: '2026-05-01 09:00:00' }
const own = { certNumId: resident, residentName: '王秀英' }
const others = { certNumId: '33010619610914003X', residentName: '李强' }
const notSent = { uploadStatus: '未上传' }

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

it('keeps identifiers that differ in their last digit apart', async () => {
  const records = ['1734567890123456788', '1734567890123456789'].map(
    (id) => parseExactJson(`{"id": ${id}, "certNumId": "", "updateTime": "2026-05-01"}`) as StoredRecord,
  )
  await merge('profile', ...records)
  expect(await merge('profile', ...records)).toMatchObject({ unchanged: 2 })
  expect(await read('profile')).toMatchObject(records.map(({ id }) => ({ itemId: id, data: { id } })))
})

it.each([
  {
    what: 'an edited visit stays as it is',
    local: { ...visit, weight: '61' },
    columns: notSent,
    server: { ...visit, weight: '60' },
    result: { kept: 1 },
    rows: [{ uploadStatus: '未上传', data: { weight: '61' } }],
  },
  {
    what: 'a visit that the server has again counts as uploaded again',
    local: visit,
    columns: { ...notSent, syncOrphanRevertedToNotUploadedAt: 1 },
    server: visit,
    result: { kept: 1 },
    rows: [{ uploadStatus: '已上传', syncOrphanRevertedToNotUploadedAt: null }],
  },
  {
    what: 'a visit that a synchronisation missed gives way to what a colleague wrote',
    local: { ...visit, weight: '61' },
    columns: { ...notSent, syncOrphanRevertedToNotUploadedAt: Date.parse('2026-05-02T01:00Z') },
    server: { ...visit, weight: '60' },
    result: { updated: 1 },
    rows: [{ uploadStatus: '已上传', syncOrphanRevertedToNotUploadedAt: null, data: { weight: '60' } }],
  },
  {
    what: 'a visit that was edited after a synchronisation missed it stays as it is',
    local: { ...visit, weight: '61' },
    columns: { ...notSent, syncOrphanRevertedToNotUploadedAt: 1 },
    server: { ...visit, weight: '60' },
    result: { kept: 1 },
    rows: [{ ...notSent, data: { weight: '61' } }],
  },
  {
    what: 'a visit whose upload was never answered gets its identifier',
    local: { ...visit, id: undefined, followupDate: Date.parse('2026-05-01T01:00Z') },
    columns: notSent,
    server: visit,
    result: { kept: 1, businessKeyLinked: 1 },
    rows: [{ itemId: 7, uploadStatus: '未上传' }],
  },
  {
    what: 'a visit that an earlier version uploaded without keeping its identifier is known by its day',
    local: { ...visit, id: undefined, photo: 'a.jpg' },
    columns: {},
    server: visit,
    result: { updated: 1, businessKeyLinked: 1 },
    rows: [{ itemId: 7, data: { photo: 'a.jpg' } }],
  },
  {
    what: 'a visit that an earlier version stored without its identifier is known by its record',
    local: { ...visit, photo: 'a.jpg' },
    columns: { itemId: 'null', followupDate: '' },
    server: visit,
    result: { updated: 1, businessKeyLinked: 0 },
    rows: [{ itemId: 7, data: { photo: 'a.jpg' } }],
  },
  {
    what: 'a signature that was added is still to be sent',
    local: { ...visit, residentSigna: 'data:image/png;base64,AA' },
    columns: notSent,
    server: visit,
    result: { kept: 1 },
    rows: [notSent],
  },
  {
    what: 'an edited visit is not taken for another one of that day',
    local: { ...visit, id: '6' },
    columns: notSent,
    server: visit,
    result: { inserted: 1 },
    rows: [{ itemId: 6 }, { itemId: 7 }],
  },
  {
    what: 'a deleted visit that the server still has comes back',
    local: visit,
    columns: { is_deleted: 1 },
    server: visit,
    result: { inserted: 1 },
    rows: [{ is_deleted: 1 }, { is_deleted: null }],
  },
  {
    what: 'pictures that only the device has survive a change',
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
    what: 'a signature goes when the server has given the visit to another resident',
    local: { ...visit, ...own, residentSignaImg: 'data:image/png;base64,AA' },
    columns: {},
    server: { ...visit, ...others },
    result: { updated: 1 },
    rows: [{ data: expect.not.objectContaining({ residentSignaImg: expect.anything() }) }],
  },
  {
    what: 'an edit stays with its resident when the server has given the visit to another one',
    local: { ...visit, ...own, weight: '61' },
    columns: { ...notSent, serverData: JSON.stringify({ ...visit, ...own }) },
    server: { ...visit, ...others },
    result: { inserted: 1 },
    rows: [
      { itemId: null, ...notSent, data: expect.toSatisfy(({ id, weight }) => !id && weight === '61') },
      { itemId: 7, data: { ...visit, ...others } },
    ],
  },
  {
    what: 'a visit whose resident was corrected here stays the same visit',
    local: { ...visit, ...own },
    columns: { ...notSent, serverData: JSON.stringify({ ...visit, ...others }) },
    server: { ...visit, ...others },
    result: { kept: 1 },
    rows: [{ itemId: 7, ...notSent, data: own }],
  },
])('$what', async ({ local, columns, server, result, rows }) => {
  await store('followUp', local, columns)
  expect(await merge('followUp', server)).toMatchObject(result)
  const stored = await read('followUp')
  expect(stored).toHaveLength(rows.length)
  expect(stored).toMatchObject(rows)
})

it('takes none of two visits of a day for a downloaded one that could be either', async () => {
  for (const weight of ['60', '61']) await store('followUp', { ...visit, id: undefined, weight }, notSent)
  expect(await merge('followUp', visit)).toMatchObject({ inserted: 1, kept: 0, businessKeyLinked: 0 })
})

const contract = { certNumId: resident, contractDocId: 'D1', residentName: '王秀英' }
const headCertNum = '33010619610914002X'

it('tells a contract whose upload wasn’t answered from another resident’s of the same day', async () => {
  const sent = { ...contract, signaTime: '2026-05-01' }
  await store('personSign', sent, { ...notSent, id: 1 })
  await saveUploadAttempts('personSign', [{ id: 1, sent, fields: ['contractDocId', 'signaTime'] }])
  await merge('personSign', { ...sent, ...others, id: '5' }, { ...sent, id: '6' })
  expect(await read('personSign')).toMatchObject([
    { id: 1, itemId: '6', certNumId: resident },
    { itemId: '5', certNumId: others.certNumId },
  ])
})

it.each<{ what: string; table: Table; records: StoredRecord[] }>([
  {
    what: 'contracts of residents without an ID number',
    table: 'personSign',
    records: ['李小宝', '王小贝'].map((residentName) => ({ residentName, signaTime: '2026-05-01' })),
  },
  {
    what: 'contracts that were signed on one day',
    table: 'personSign',
    records: ['09:00:00', '15:00:00'].map((time) => ({ ...contract, signaTime: `2026-05-01 ${time}` })),
  },
  {
    what: 'households of one head',
    table: 'familyFile',
    records: ['6', '8'].map((id) => ({ id, headCertNum, updateTime: '2026-05-01' })),
  },
])('keeps $what apart', async ({ table, records }) => {
  await merge(table, ...records)
  expect(await merge(table, ...records)).toMatchObject({ unchanged: records.length })
  expect(await prepareSyncDedupe(kindOf(table).entry)).toEqual([])
  expect(await read(table)).toMatchObject(records.map((data) => ({ data })))
})

it.each([
  { to: headCertNum, followed: headCertNum },
  { to: others.certNumId, followed: resident },
  { to: '3301061952****0016', followed: resident },
  // The server has given the identifier to somebody else.
  { to: headCertNum, residentName: '赵大明', followed: resident },
])(
  'gives what waits for its upload the number that a colleague has corrected to $to, if it can be theirs',
  async ({ to, residentName = own.residentName, followed }) => {
    await merge('profile', { id: '1', ...own }, { id: '2', ...others })
    await merge('followUp', { ...visit, certNumId: resident })
    await store('followUp', { ...own, followupDate: '2026-05-03' }, notSent)
    // Whose number it really is has no archive.
    await store('followUp', { ...own, residentName: '王小宝', followupDate: '2026-05-04' }, notSent)
    await merge('profile', { id: '1', residentName, certNumId: to })
    expect(await read('followUp')).toMatchObject([
      { certNumId: resident, uploadStatus: '已上传' },
      { certNumId: followed, ...notSent, data: { certNumId: followed } },
      { certNumId: resident, ...notSent, data: { certNumId: resident, residentName: '王小宝' } },
    ])
  },
)

it('gives unsent visits the name that a colleague has corrected in the archive', async () => {
  await merge('profile', { id: '1', ...own })
  await store('followUp', { ...own, followupDate: '2026-05-03' }, notSent)
  const residentName = '王秀兰'
  await merge('profile', { id: '1', ...own, residentName })
  expect(await read('followUp')).toMatchObject([{ ...notSent, residentName, data: { residentName } }])
})

it('looks again at a record that is as the last time when its row has changed since, whatever the column', async () => {
  await merge('followUp', visit)
  await runQueuedSqliteWriteStatement("UPDATE followUp SET residentName = '?'")
  expect(await merge('followUp', visit)).toMatchObject({ updated: 1 })
  expect(await read('followUp')).toMatchObject([{ residentName: '' }])

  const journaled = (await journal.readOps()).length
  await runQueuedSqliteWriteStatement('UPDATE followUp SET digest = NULL')
  expect(await merge('followUp', visit)).toMatchObject({ unchanged: 1 })
  expect(await journal.readOps()).toHaveLength(journaled)
})

it('reads the days of unchanged records again when the time zone of the device was put right', async () => {
  const timed = { ...visit, followupDate: '2026-05-01 00:00:00' }
  vi.stubEnv('TZ', 'Asia/Tokyo')
  await merge('followUp', timed)
  vi.unstubAllEnvs()
  expect(await merge('followUp', timed)).toMatchObject({ updated: 1 })
  expect(await read('followUp')).toMatchObject([{ followupDate: Date.parse('2026-05-01T00:00:00+08:00') }])
})

const colleagues = { divisionId: 'g2' }

it.each([
  ['a household with a new identifier', {}, ['9']],
  ['a second one of its head, in a colleague’s village,', colleagues, ['8', '9']],
  [
    'a second one that is to move along with its head',
    { ...notSent, serverData: JSON.stringify(colleagues) },
    ['8', '9'],
  ],
])('knows %s when the download is over', async (_what, columns, expected) => {
  const { entry } = kindOf('familyFile')
  const home = { headCertNum, divisionId: 'g1' }
  await store('familyFile', { ...home, id: '8', remark: '养狗' }, columns)
  const seen = trackSeenRecords(entry)
  const page = [toRow('familyFile', { ...home, id: '9' })]
  seen.add(page)
  const { open } = await mergeSyncRows(entry, page, seen.isGone)
  expect(open).toMatchObject(page)
  seen.end(true)
  await mergeSyncRows(entry, open, seen.isGone)
  expect(await read('familyFile')).toMatchObject(expected.map((itemId) => ({ itemId })))
})

const people = [{ residentName: '王秀英' }, { residentName: '李强' }]
const household = {
  id: '8',
  headCertNum,
  fuelType: '1',
  drnkWater: '1',
  familyMemberList: people,
  contractFormList: [{ no: 'JT1', signaTime: '2025-05-01 00:00:00' }],
}
const [renewed] = household.contractFormList
const signed = { modStat: '2', signaTime: '2026-05-02 00:00:00' }
const changedThere = { fuelType: '3', contractFormList: [{ ...renewed, no: 'JT2' }] }
const newborn = { residentName: '李小宝' }

it.each<{ what: string; edit?: StoredRecord; server: StoredRecord; expected: StoredRecord; asks?: true }>([
  { what: 'takes what others changed', server: changedThere, expected: changedThere },
  {
    what: 'keeps an edit, and takes what others changed beside it',
    edit: { drnkWater: '2', fuelType: '2' },
    server: changedThere,
    expected: { ...changedThere, drnkWater: '2', fuelType: '2' },
  },
  {
    what: 'keeps a contract that was signed here, and takes a member who was entered elsewhere',
    edit: { contractFormList: [signed, renewed] },
    server: { familyMemberList: [...people, newborn] },
    expected: { contractFormList: [signed, renewed], familyMemberList: [...people, newborn] },
  },
  { what: 'takes another head', server: { headCertNum: resident }, expected: { headCertNum: resident } },
  {
    what: 'keeps another head',
    edit: { headCertNum: resident },
    server: changedThere,
    expected: { ...changedThere, headCertNum: resident },
  },
  {
    what: 'lets somebody decide when members are missing',
    server: { ...changedThere, familyMemberList: people.slice(1) },
    expected: household,
    asks: true,
  },
  {
    what: 'lets somebody decide also when it was edited',
    edit: { fuelType: '2', familyMemberList: [...people, newborn] },
    server: { familyMemberList: people.slice(1) },
    expected: { fuelType: '2', familyMemberList: [...people, newborn] },
    asks: true,
  },
])('for an uploaded household $what', async ({ edit, server, expected, asks }) => {
  await store('familyFile', household, { id: 1 })
  if (edit) await editRow('familyFile', 1, toColumns('familyFile', { ...household, ...edit }))
  const { memberShrinkConflicts } = await merge('familyFile', { ...household, ...server })
  expect(memberShrinkConflicts).toHaveLength(asks ? 1 : 0)
  const stored = await read('familyFile')
  expect(stored).toMatchObject([{ headCertNum: expected.headCertNum ?? headCertNum, data: expected }])
  expect(stored).toMatchObject([{ uploadStatus: '已上传', serverData: edit ? expect.any(String) : null }])
  expect(await merge('familyFile', { ...household, ...server })).toMatchObject({ inserted: 0, updated: 0 })
  expect(await read('familyFile')).toEqual(stored)
})

it('takes the corrected name of a member who was removed here for no change of others', async () => {
  const whole = { ...household, familyMemberList: [own, others] }
  await store('familyFile', whole, { id: 1 })
  const left = { ...whole, familyMemberList: [own] }
  await editRow('familyFile', 1, toColumns('familyFile', left))
  saveCorrectedName(others.certNumId, others.residentName, '李刚')
  await merge('familyFile', whole)
  expect(await read('familyFile')).toMatchObject([{ data: { familyMemberList: [own] } }])
})

it('knows a household that the server opened for a head who is a member by now', async () => {
  const [father, son] = [own, others].map((person, i) => ({ ...person, relationship: i ? '02' : '' }))
  const home = { headCertNum: others.certNumId, familyMemberList: [son, father] }
  await store('familyFile', { ...home, id: '' }, notSent)
  const opened = { id: '8', houseNum: 'H8', headCertNum: resident }
  await merge('familyFile', { ...opened, familyMemberList: [{ ...father, relationship: '02' }] })
  expect(await read('familyFile')).toMatchObject([
    { ...notSent, itemId: '8', houseNum: 'H8', headCertNum: others.certNumId, data: home },
  ])
})

it.each([
  ['as it was', undefined],
  ['edited', { drnkWater: '2' }],
])(
  'mixes no households that have changed their identifiers on the server, one of them %s',
  async (_what, edit) => {
    const { id, ...home } = { ...household, headCertNum: resident, familyMemberList: [own, newborn] }
    const neighbours = { ...home, headCertNum: others.certNumId, familyMemberList: [others, {}] }
    await store('familyFile', { ...home, id: '8' }, { id: 1 })
    await store('familyFile', { ...neighbours, id: '9' }, { id: 2 })
    if (edit) await editRow('familyFile', 1, toColumns('familyFile', { ...home, ...edit, id: '8' }))
    const { memberShrinkConflicts } = await merge(
      'familyFile',
      { ...home, id: '9' },
      { ...neighbours, id: '8' },
    )
    expect([memberShrinkConflicts, await prepareSyncDedupe(kindOf('familyFile').entry)]).toEqual([[], []])
    const stored = await sqlModel(
      'SELECT itemId, data FROM familyFile WHERE is_deleted IS NOT 1 ORDER BY itemId',
    )
    expect(stored.map(({ itemId, data }) => [itemId, JSON.parse(String(data))])).toMatchObject([
      ['8', neighbours],
      ['9', { ...home, ...edit }],
    ])
  },
)
