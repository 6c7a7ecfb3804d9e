import { beforeEach, expect, it } from 'vitest'
import { addModel, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { parseExactly } from '@/platform/exact-json'
import { installTestPlatform } from '@/platform/testing'
import type { StoredRecord } from '@/records/stored'
import { type DownloadKind, downloadKinds } from '../download/kinds'
import { prepareSyncDedupe } from './duplicates'
import { mergeSyncRows } from './merge-rows'
import { watchRecords } from './seen'

type Table = DownloadKind['entry']['table']

const kindOf = (table: Table) => downloadKinds.find(({ entry }) => entry.table === table)!
const toRow = (table: Table, record: StoredRecord) => kindOf(table).lists[0]!.toRow(record, undefined)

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
const notSent = { uploadStatus: '未上传' }

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

it('keeps identifiers that differ in their last digit apart', async () => {
  const records = ['1734567890123456788', '1734567890123456789'].map(
    (id) => parseExactly(`{"id": ${id}, "certNumId": "", "updateTime": "2026-05-01"}`) as StoredRecord,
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
])('$what', async ({ local, columns, server, result, rows }) => {
  await store('followUp', local, columns)
  expect(await merge('followUp', server)).toMatchObject(result)
  const stored = await read('followUp')
  expect(stored).toHaveLength(rows.length)
  expect(stored).toMatchObject(rows)
})

const contract = { certNumId: resident, contractDocId: 'D1', residentName: '王秀英' }
const headCertNum = '33010619610914002X'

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

it('tells a household with a new identifier from a second one of its head when the download is over', async () => {
  const { entry } = kindOf('familyFile')
  await store('familyFile', { id: '8', headCertNum })
  const seen = watchRecords(entry)
  const page = [toRow('familyFile', { id: '9', headCertNum })]
  seen.add(page)
  const { open } = await mergeSyncRows(entry, page, seen.isGone)
  expect(open).toEqual(page)
  seen.end(true)
  await mergeSyncRows(entry, open, seen.isGone)
  expect(await read('familyFile')).toMatchObject([{ itemId: '9' }])
})

const people = [{ residentName: '王秀英' }, { residentName: '李强' }]
const household = {
  id: '8',
  headCertNum,
  fuelType: '1',
  updateTime: '2026-05-01 09:00:00',
  familyMemberList: people,
  contractFormList: [{ no: 'JT1', signaTime: '2025-05-01 00:00:00' }],
}
const savedHere = { ...household, infoModStat: '2', handeTime: '2026-05-02 09:00:00' }
const changedThere = { ...household, fuelType: '3', updateTime: '2026-05-03 09:00:00' }
const signed = { modStat: '2', signaTime: '2026-05-02 00:00:00' }

it.each([
  { what: 'takes what others changed', local: household, server: changedThere, fuelType: '3' },
  {
    what: 'takes what others changed after an upload',
    local: { ...savedHere, updateTime: '2026-05-02 10:00:00' },
    server: changedThere,
    fuelType: '3',
  },
  { what: 'keeps an edit', local: { ...savedHere, fuelType: '2' }, server: household, fuelType: '2' },
  {
    what: 'keeps an edit of both',
    local: { ...savedHere, fuelType: '2' },
    server: changedThere,
    fuelType: '2',
  },
  {
    what: 'keeps an edit on a device whose clock is behind',
    local: { ...savedHere, fuelType: '2', handeTime: '2026-04-30 09:00:00' },
    server: household,
    fuelType: '2',
  },
  {
    what: 'keeps a contract that was signed here',
    local: { ...household, contractFormList: [signed, ...household.contractFormList] },
    server: changedThere,
    fuelType: '1',
  },
  {
    what: 'takes another head',
    local: household,
    server: { ...changedThere, headCertNum: resident },
    fuelType: '3',
  },
  {
    what: 'keeps another head',
    local: { ...savedHere, headCertNum: resident, fuelType: '2' },
    server: household,
    fuelType: '2',
  },
  {
    what: 'lets somebody decide when members are missing',
    local: household,
    server: { ...changedThere, headCertNum: '33010619610914002x', familyMemberList: people.slice(1) },
    fuelType: '1',
    conflicts: [{ localMemberCount: 2, serverMemberCount: 1 }],
  },
])('for an uploaded household $what', async ({ local, server, fuelType, conflicts = [] }) => {
  await store('familyFile', local)
  const { memberShrinkConflicts } = await merge('familyFile', server)
  expect(memberShrinkConflicts).toMatchObject(conflicts)
  expect(await read('familyFile')).toMatchObject([{ uploadStatus: '已上传', data: { fuelType } }])
})
