/** Each kind of record goes to the sample server, which refuses what a strict one would, and comes back. */
import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel } from '@/database/connection'
import { softDeleteModel } from '@/database/soft-delete'
import { platform } from '@/platform'
import { parseHousehold } from '@/records/household'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import type { ConflictDecisions, SyncConflict } from '@/sync/conflicts/types'
import { readSyncForm } from '@/sync/sync-form'
import { synchronise } from '@/sync/synchronise'
import type { SampleRecordKind } from '../../sample/records'
import { useSampleServer } from '../../sample/testing'
import { installTestDevice } from './testing'
import { type UploadKindName, uploadRecords } from './upload'

const certNumId = '330106195203080016'
const who = { residentName: '王秀英', certNumId }
const day = Date.parse('2026-05-06')

const sample = useSampleServer()

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  await installTestDevice(sample)
  setCachedConfig('signBookData', { hosNameCode: 'H1' })
  useAppStore().setOptions = { usePlatformRegion: true }
  return () => vi.restoreAllMocks()
})

const onServer = (kind: SampleRecordKind) => sample.records<StoredRecord>(kind, certNumId)

const members = (...names: string[]) =>
  names.map((residentName) => ({ residentName, certNumId: residentName, relationship: '02' }))
const head = { headResidentName: who.residentName, headCertNum: certNumId, houseNum: 'H7' }
const household = { ...head, familyMemberList: members('王秀英', '李强') }

it.each<
  [UploadKindName, table: string, columns: object, form: StoredRecord, server: SampleRecordKind, StoredRecord]
>([
  [
    'profile',
    'profile',
    { infoNum: '' },
    {
      basicInfoHistoryList: [
        { historyName: '0202', value: ['0202'] },
        { historyName: '0203', value: [] },
        { historyName: '0302', id: 'S3' },
        { historyName: '0302', value: ['有'], descr: '', definiteDate: '' },
        { historyName: '0602', value: ['有'], descr: '骨折', definiteDate: '' },
      ],
      permanentRegionCodes: ['53'],
      provinceName: '云岭省',
    },
    'archive',
    {
      basicInfoHistoryList: [{ historyName: '0202' }, { id: 'S3' }, { descr: '骨折' }],
      ...{ provinceCode: '53', townCode: '', provinceName: '云岭省' },
    },
  ],
  [
    'general',
    'commonFollowUp',
    { followupDate: day },
    { followupDate: day, nextFlupDate: '2026-8-6' },
    'general',
    { followupDate: '2026-05-06', nextFollowupDate: '2026-08-06' },
  ],
  [
    'copd',
    'followUp',
    { type: 4, followupDate: day },
    {
      followupDate: '2026-05-06',
      dqdydLow: 30,
      dqdydHigh: 60,
      copdFollowUpCurdrugstatList: [{ drugName: '茶碱', drugFreq: 2, visitId: '5' }],
    },
    'copd',
    {
      visitDate: '2026-05-06',
      dqdyd: '低强度:30分钟/周,高强度:60分钟/周',
      copdDrugList: [{ drugNames: '茶碱', everyDayTime: 2 }],
    },
  ],
  [
    'copdScreening',
    'followUp',
    { type: 16, followupDate: day },
    { idCard: certNumId, registerDate: '2026-05-06', inputDate: '2026-05-07', question4: 0, question5: '3' },
    'copdScreening',
    { createTime: '2026-05-07', question1: '', question4: 0, question5: '3' },
  ],
  [
    'contract',
    'personSign',
    { signaTime: day, validTermYear: day, contractDocId: 'D1' },
    { signaTime: '2026-05-06' },
    'contract',
    { signaTime: '2026-05-06', contractDocId: 'D1' },
  ],
  ['household', 'familyFile', head, household, 'family', { houseNum: 'H7' }],
])('uploads a record and its correction: %s', async (kind, table, columns, form, server, expected) => {
  const id = 5
  const named = 'headCertNum' in columns ? columns : { ...who, ...columns }
  const row = { id, uploadStatus: '未上传', data: JSON.stringify({ ...who, ...form }), ...named }
  await addModel(table, row)
  expect(await uploadRecords(kind, [{ id }])).toMatchObject({ success: 1, written: 1, fail: 0, failed: [] })
  const [sent, ...others] = await onServer(server)
  expect(others).toEqual([])
  expect(sent).toMatchObject(expected)

  const [stored] = await findModel(table, 'id = ?', [id])
  expect(stored).toMatchObject({ uploadStatus: '已上传', reason: '' })
  expect(parseRecord(stored!.data)).toMatchObject({ id: sent!.id })
  await uploadRecords(kind, [{ id }])
  expect(await onServer(server)).toMatchObject([{ id: sent!.id }])
})

it.each([
  ['hypertensionArchive', 'gxyMindList', { managerOrg: 'H1', manaDoctorId: 'D1' }],
  ['diabetesArchive', 'tnbMindList', { orgId: 'H1' }],
] as const)('uploads special archives from their list: %s', async (kind, key, expected) => {
  const other = { residentName: '陈静', certNumId: '33010619610914003X', respDoc: 'D1' }
  const drugs = [{ drugName: '', unit: '' }, { drugName: '氨氯地平' }]
  const entry = { ...who, respDoc: 'D1', reason: '居民已迁出', drugs }
  platform.storage.set(key, JSON.stringify([entry, other]))
  expect((await uploadRecords(kind, [{ id: certNumId }])).message).toBe('成功：1条，失败：0条')
  expect(await onServer(kind)).toMatchObject([{ ...expected, drugs: [{ drugName: '氨氯地平' }] }])
  expect(JSON.parse(String(platform.storage.get(key)))).toEqual([other])
})

it.each([
  ['as they are', {}, { inhalationDrug: '噻托溴铵', managerOrg: 'H1', manaDoctorId: 'D1' }],
  [
    'in the form of the region',
    { version: 'dunaris' },
    { createDate: '2026-05-06', symptom: '2026-05-04', manaDoctorId: 'D2', inhalationDrug: '噻托溴铵' },
  ],
])('uploads special archives of COPD %s, whichever of them says so', async (_what, saved, expected) => {
  const entry = {
    respDoc: 'D1',
    manaDoctorId: 'D2',
    documentDate: '2026-05-06',
    dateOfFirstVisit: '2026-05-04',
    inhalationDrug: '噻托溴铵',
    drugs: [{ drugName: '' }],
  }
  const other = { residentName: '陈静', certNumId: '33010619610914003X' }
  platform.storage.set(
    'copdMindList',
    JSON.stringify([
      { ...who, ...entry },
      { ...other, ...saved },
    ]),
  )
  const both = [{ id: certNumId }, { id: other.certNumId }]
  expect((await uploadRecords('copdArchive', both)).message).toBe('成功：2条，失败：0条')
  const [sent] = await onServer('copdArchive')
  expect(sent).toMatchObject({ ...expected, drugs: [] })
  expect(platform.storage.get('copdMindList')).toBe('[]')
})

it('knows a contract again whose upload was not answered, once the device is synchronised', async () => {
  const form = { ...who, signaTime: '2026-05-06', contractDocId: 'D1' }
  const row = {
    id: 5,
    ...who,
    signaTime: day,
    validTermYear: day,
    contractDocId: 'D1',
    uploadStatus: '未上传',
  }
  await addModel('personSign', { ...row, data: JSON.stringify(form) })
  await sample.disturb({ path: 'appUploadPerform', answer: 'lose', times: 1 })
  await uploadRecords('contract', [row])
  expect((await uploadRecords('contract', [row])).message).toContain('请先同步数据')

  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: ['5'] })
  expect((await uploadRecords('contract', [row])).message).toBe('成功：1条，失败：0条')
  expect(await onServer('contract')).toHaveLength(1)
})

it('brings a household the number that its head got only after leaving another one', async () => {
  const son = { residentName: '李强', certNumId: '33010619610914003X' }
  const familyMemberList = [who, son]
  await addModel('familyFile', { id: 5, ...head, data: JSON.stringify({ ...head, familyMemberList }) })
  await uploadRecords('household', [{ id: 5 }])
  await editRow('familyFile', 5, { data: JSON.stringify({ ...head, familyMemberList: [who] }) })

  const own = { headResidentName: son.residentName, headCertNum: son.certNumId, houseNum: '' }
  const data = JSON.stringify({ ...own, familyMemberList: [son] })
  await addModel('familyFile', { id: 6, ...own, data, uploadStatus: '未上传' })
  await addModel('profile', { id: 1, ...son, data: JSON.stringify({ ...son, householderRel: 'y' }) })
  const numbers = async () => (await findModel('familyFile', 'true ORDER BY id')).map((row) => row.houseNum)
  await uploadRecords('profile', [{ id: 1 }])
  expect(await numbers()).toEqual(['H7', ''])
  await uploadRecords('household', [{ id: 5 }])
  expect(await numbers()).toEqual(['H7', expect.stringMatching(/./)])
})

it('tells a household that never arrived from the one that a colleague made for its former head', async () => {
  const sent = { ...head, houseNum: '', remark: '养狗', familyMemberList: members('王秀英') }
  const status = { uploadStatus: '未上传' }
  await addModel('familyFile', { id: 5, headCertNum: certNumId, ...status, data: JSON.stringify(sent) })
  await sample.disturb({ path: 'appUploadFamform', answer: 'drop', times: 1 })
  await uploadRecords('household', [{ id: 5 }])
  const now = { ...sent, headResidentName: '李强', headCertNum: '33010619610914003X' }
  await editRow('familyFile', 5, { headCertNum: now.headCertNum, data: JSON.stringify(now) })

  await addModel('familyFile', { id: 6, ...head, data: JSON.stringify({ ...household, remark: '独居' }) })
  await uploadRecords('household', [{ id: 6 }])
  await softDeleteModel('familyFile', 'id = 6')
  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: ['3'] })
  expect(await findModel('familyFile', 'id = 5')).toMatchObject([
    { itemId: null, headCertNum: now.headCertNum },
  ])
})

it('tells a household that waits the number of an archive which it is older than', async () => {
  // Of two people of one name, the other one has signed before.
  const { residentName } = who
  const people = [{ residentName, certNumId: '1' }, who, { residentName: '李强', infoNum: 'L1' }]
  const lines = [{ residentName }, { residentName }, people[2]]
  const contractFormList = [{ contractItemList: lines }, { contractItemList: lines.slice(0, 1) }]
  const data = JSON.stringify({ familyMemberList: people, contractFormList })
  await addModel('familyFile', { id: 5, ...head, data })
  await addModel('profile', { id: 1, ...who, data: JSON.stringify(who) })
  await uploadRecords('profile', [{ id: 1 }])

  const [{ infoNum } = {}] = await onServer('archive')
  const [row] = await findModel('familyFile')
  const numbers = [undefined, infoNum, 'L1']
  const { familyMemberList, contractFormList: contracts } = parseHousehold(row!.data)!
  const numbersOf = (list: readonly StoredRecord[]) => list.map((one) => one.infoNum)
  expect(numbersOf(familyMemberList)).toEqual(numbers)
  expect(contracts.map(({ contractItemList }) => numbersOf(contractItemList))).toEqual([numbers, [undefined]])
})

it('sends only the newest of several archives of one resident', async () => {
  const archives = [9, 5, 9].map((lastTime, i) => ({
    id: i + 1,
    certNumId: i === 1 ? certNumId.toLowerCase() : ` ${certNumId}`.slice(i % 2),
    lastTime,
    data: JSON.stringify({ ...who, phoneNum: String(i) }),
  }))
  await addModel('profile', archives)
  const { success, failed } = await uploadRecords('profile', archives)
  expect([success, failed.map(({ id }) => id)]).toEqual([1, [2, 3]])
  expect(await onServer('archive')).toMatchObject([{ phoneNum: '0' }])
})

it('takes a second archive that the doctor wanted for the one that the server has from then on', async () => {
  const store = (id: number, phoneNum: string) =>
    addModel('profile', { id, ...who, lastTime: id, data: JSON.stringify({ ...who, phoneNum }) })
  await store(1, '1')
  await uploadRecords('profile', [{ id: 1 }])
  await store(2, '2')
  expect(await uploadRecords('profile', [{ id: 2 }])).toMatchObject({ success: 1, failed: [] })
  expect((await uploadRecords('profile', [{ id: 1 }])).failed).toMatchObject([{ id: 1 }])
  const [archive, ...others] = await onServer('archive')
  expect([archive!.phoneNum, others]).toEqual(['2', []])
  const rows = await findModel('profile', 'true ORDER BY id')
  expect(rows.map(({ itemId }) => itemId)).toEqual([null, archive!.id])
})

it.each([
  ['the device’s people stay', 0, 2, '未上传', '1户保留本机数据待重新上传'],
  ['the server’s people come', 1, 1, '已上传', '1户已按您的选择采用服务器成员'],
])('asks about members whom the server lacks: %s', async (_what, choice, count, uploadStatus, told) => {
  await addModel('familyFile', { id: 5, ...head, data: JSON.stringify(household) })
  const familyMemberList = members('王秀英')
  const body = { code: 200, data: [{ code: '0', data: { ...household, id: '77', familyMemberList } }] }
  await sample.disturb({ path: 'appUploadFamform', answer: 'reply', body })
  let asked: SyncConflict[] = []
  const ask = async (conflicts: SyncConflict[]): Promise<ConflictDecisions> => {
    asked = conflicts
    // Nobody waits for the doctor's answer.
    await uploadRecords('profile', [])
    return Object.fromEntries(conflicts.map((one) => [one.conflictId, one.choices[choice]!.key]))
  }
  expect((await uploadRecords('household', [{ id: 5 }], { ask })).message).toBe(`上传成功，${told}`)
  expect(asked[0]?.conflictDetailText).toContain('服务器缺少：李强。')
  const [row] = await findModel('familyFile', 'id = 5')
  expect(row).toMatchObject({ itemId: '77', uploadStatus })
  expect(parseRecord(row!.data)?.familyMemberList).toHaveLength(count)
})
