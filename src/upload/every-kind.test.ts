/** Uploads each kind of record to the sample server, which refuses what a strict server would. */
import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel } from '@/database/connection'
import { softDeleteModel } from '@/database/soft-delete'
import { platform } from '@/platform'
import { parseHousehold } from '@/records/household'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { useAppStore } from '@/store/app'
import type { ConflictDecisions, SyncConflict } from '@/sync/conflicts/types'
import { readSyncForm } from '@/sync/sync-form'
import { synchronise } from '@/sync/synchronise'
import type { SampleRecordKind } from '../../sample/records'
import { useSampleServer } from '../../sample/testing'
import { installTestDevice } from './testing'
import { type UploadKindName, uploadRecords } from './upload'

/**
 * Besides being the resident's number in tables and forms, it serves as the row id of the special
 * archives, which lie in storage lists instead of a table.
 */
const certNumId = '330106195203080016'
const resident = { residentName: '王秀英', certNumId }
/**
 * A date without a time is parsed as midnight UTC, so the local day is 6 May only in zones that
 * aren't behind UTC. The rows hold this number in their date columns, while most forms carry the
 * day as text.
 */
const visitTime = Date.parse('2026-05-06')

const sample = useSampleServer()

beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'warn').mockReturnValue()
  await installTestDevice(sample)
  // The special archives must reach the server with this code as their `managerOrg` or `orgId`,
  // although their entries don't contain it.
  setCachedConfig('signBookData', { hosNameCode: 'H1' })
  useAppStore().setOptions = { usePlatformRegion: true }
  // Vitest runs a function that the hook returns after the test, so the console spies don't last
  // into the next one.
  return () => vi.restoreAllMocks()
})

const getServerRecords = (kind: SampleRecordKind) => sample.records<StoredRecord>(kind, certNumId)

/**
 * The name doubles as `certNumId`, which keeps members distinct. The head's own entry in such a
 * list therefore doesn't carry the number in `headCertNum`.
 */
const createMembers = (...names: string[]) =>
  names.map((residentName) => ({ residentName, certNumId: residentName, relationship: '02' }))
const head = { headResidentName: resident.residentName, headCertNum: certNumId, houseNum: 'H7' }
const household = { ...head, familyMemberList: createMembers('王秀英', '李强') }

// Each case gives the row's columns, the form in its `data`, and a part of what the server must
// then have. `toMatchObject` tolerates further properties but compares the length of arrays, so
// exactly three of the five history entries may arrive: the one with an empty `value` and the one
// with a blank `descr` and `definiteDate` are left out. In the COPD case the numbers 30 and 60
// have to come together in the single text `dqdyd`.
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
    { followupDate: visitTime },
    { followupDate: visitTime, nextFlupDate: '2026-8-6' },
    'general',
    { followupDate: '2026-05-06', nextFollowupDate: '2026-08-06' },
  ],
  [
    'copd',
    'followUp',
    { type: 4, followupDate: visitTime },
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
    { type: 16, followupDate: visitTime },
    { idCard: certNumId, registerDate: '2026-05-06', inputDate: '2026-05-07', question4: 0, question5: '3' },
    'copdScreening',
    { createTime: '2026-05-07', question1: '', question4: 0, question5: '3' },
  ],
  [
    'contract',
    'personSign',
    { signaTime: visitTime, validTermYear: visitTime, contractDocId: 'D1' },
    { signaTime: '2026-05-06' },
    'contract',
    { signaTime: '2026-05-06', contractDocId: 'D1' },
  ],
  ['household', 'familyFile', head, household, 'family', { houseNum: 'H7' }],
])(
  'uploads a record, and updates it with the next upload: %s',
  async (kind, table, columns, form, server, expected) => {
    const id = 5
    // Only the household has `headCertNum` among its columns, and its row is stored with just
    // those. The other cases get the resident's name and number as well, so the contract's row has
    // these two beside its dates and `contractDocId`.
    const identityColumns = 'headCertNum' in columns ? columns : { ...resident, ...columns }
    const row = {
      id,
      uploadStatus: '未上传',
      data: JSON.stringify({ ...resident, ...form }),
      ...identityColumns,
    }
    await addModel(table, row)
    // Only the id is handed over. Whatever the server receives has to be read from the row stored
    // just before.
    expect(await uploadRecords(kind, [{ id }])).toMatchObject({ success: 1, written: 1, fail: 0, failed: [] })
    const [serverRecord, ...others] = await getServerRecords(server)
    expect(others).toEqual([])
    expect(serverRecord).toMatchObject(expected)

    const [storedRow] = await findModel(table, 'id = ?', [id])
    expect(storedRow).toMatchObject({ uploadStatus: '已上传', reason: '' })
    // The identifier given by the server has to end up inside the stored form, because the next
    // upload has nothing but this row to say which record it means.
    expect(parseRecord(storedRow!.data)).toMatchObject({ id: serverRecord!.id })
    await uploadRecords(kind, [{ id }])
    // An array of one also demands that there is only one record. A second upload that created
    // another, or replaced the first under a new id, would fail here.
    expect(await getServerRecords(server)).toMatchObject([{ id: serverRecord!.id }])
  },
)

it.each([
  ['hypertensionArchive', 'gxyMindList', { managerOrg: 'H1', manaDoctorId: 'D1' }],
  ['diabetesArchive', 'tnbMindList', { orgId: 'H1' }],
] as const)('uploads a special archive and removes it from its list: %s', async (kind, key, expected) => {
  // Isn't uploaded, so it has to be in the list unchanged afterwards. It shows that only the
  // uploaded resident's entry is taken out, not the whole list.
  const otherEntry = { residentName: '陈静', certNumId: '33010619610914003X', respDoc: 'D1' }
  // A drug without a name is dropped on the way: of these two lines only the second may reach the
  // server.
  const drugs = [{ drugName: '', unit: '' }, { drugName: '氨氯地平' }]
  const entry = { ...resident, respDoc: 'D1', reason: '居民已迁出', drugs }
  platform.storage.set(key, JSON.stringify([entry, otherEntry]))
  expect((await uploadRecords(kind, [{ id: certNumId }])).message).toBe('成功：1条，失败：0条')
  expect(await getServerRecords(kind)).toMatchObject([{ ...expected, drugs: [{ drugName: '氨氯地平' }] }])
  expect(JSON.parse(String(platform.storage.get(key)))).toEqual([otherEntry])
})

it.each([
  ['in the general format', {}, { inhalationDrug: '噻托溴铵', managerOrg: 'H1', manaDoctorId: 'D1' }],
  [
    'in the region’s format if one of them has it',
    { version: 'dunaris' },
    { createDate: '2026-05-06', symptom: '2026-05-04', manaDoctorId: 'D2', inhalationDrug: '噻托溴铵' },
  ],
])('uploads all special archives of COPD %s', async (_what, versionMark, expected) => {
  const entry = {
    respDoc: 'D1',
    manaDoctorId: 'D2',
    documentDate: '2026-05-06',
    dateOfFirstVisit: '2026-05-04',
    inhalationDrug: '噻托溴铵',
    drugs: [{ drugName: '' }],
  }
  // The version mark stands on this second entry, while the archive checked below is the first
  // resident's. One marked entry thus decides the format of both. In the general format
  // `manaDoctorId` comes out as D1, the entry's `respDoc`; in the region's it stays D2,
  // `documentDate` becomes `createDate`, and `dateOfFirstVisit` becomes `symptom`.
  const otherResident = { residentName: '陈静', certNumId: '33010619610914003X' }
  platform.storage.set(
    'copdMindList',
    JSON.stringify([
      { ...resident, ...entry },
      { ...otherResident, ...versionMark },
    ]),
  )
  const rows = [{ id: certNumId }, { id: otherResident.certNumId }]
  // Must not be awaited here, or the upload would be over before the login changes and the test
  // would no longer cover that.
  const upload = uploadRecords('copdArchive', rows)
  // Another doctor logs in. The upload continues with the login that started it.
  setCachedConfig('loginInfo', { account: 'D0002', passwordMd5: '5e5b' })
  expect((await upload).message).toBe('成功：2条，失败：0条')
  const [serverArchive] = await getServerRecords('copdArchive')
  // The entry's only drug has a blank name, so an empty list remains, not a missing one.
  expect(serverArchive).toMatchObject({ ...expected, drugs: [] })
  // Once both entries are uploaded, the key still holds a list, only an empty one.
  expect(platform.storage.get('copdMindList')).toBe('[]')
})

it('doesn’t duplicate a contract on the server after an unanswered upload', async () => {
  const form = { ...resident, signaTime: '2026-05-06', contractDocId: 'D1' }
  const row = {
    id: 5,
    ...resident,
    signaTime: visitTime,
    validTermYear: visitTime,
    contractDocId: 'D1',
    uploadStatus: '未上传',
  }
  await addModel('personSign', { ...row, data: JSON.stringify(form) })
  // Applies once, so only the first of the three uploads loses its answer. The device is then left
  // without the identifier of a contract that the server may already have.
  await sample.disturb({ path: 'appUploadPerform', answer: 'lose', times: 1 })
  await uploadRecords('contract', [row])
  // Sending the contract again without its identifier could create a second one. The upload has to
  // refuse and ask for a synchronisation first.
  expect((await uploadRecords('contract', [row])).message).toContain('请先同步数据')

  const { account, password, url } = sample
  // The sample server's login comes after the spread, so it takes precedence over what the sync
  // form holds. After this synchronisation the same row can be uploaded, and the server still has
  // one contract.
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: ['5'] })
  expect((await uploadRecords('contract', [row])).message).toBe('成功：1条，失败：0条')
  expect(await getServerRecords('contract')).toHaveLength(1)
})

it('gives a new household its number once its head has left the former household on the server', async () => {
  const son = { residentName: '李强', certNumId: '33010619610914003X' }
  const familyMemberList = [resident, son]
  await addModel('familyFile', { id: 5, ...head, data: JSON.stringify({ ...head, familyMemberList }) })
  await uploadRecords('household', [{ id: 5 }])
  // Changes only the device. For the server the son remains a member of H7 until row 5 is uploaded
  // again at the end, and the number of his own household depends on that.
  await editRow('familyFile', 5, { data: JSON.stringify({ ...head, familyMemberList: [resident] }) })

  const secondHead = { headResidentName: son.residentName, headCertNum: son.certNumId, houseNum: '' }
  const data = JSON.stringify({ ...secondHead, familyMemberList: [son] })
  await addModel('familyFile', { id: 6, ...secondHead, data, uploadStatus: '未上传' })
  await addModel('profile', { id: 1, ...son, data: JSON.stringify({ ...son, householderRel: 'y' }) })
  const readHouseNumbers = async () =>
    (await findModel('familyFile', 'true ORDER BY id')).map((row) => row.houseNum)
  // Uploading the son's archive isn't enough: his household's number stays empty as long as the
  // server has him in the former one.
  await uploadRecords('profile', [{ id: 1 }])
  expect(await readHouseNumbers()).toEqual(['H7', ''])
  await uploadRecords('household', [{ id: 5 }])
  // Uploading row 5 also has to change row 6, which wasn't handed over. The pattern accepts any
  // text that isn't empty, since the number itself is up to the server.
  expect(await readHouseNumbers()).toEqual(['H7', expect.stringMatching(/./)])
})

it('doesn’t link a household to a colleague’s household that has its former head', async () => {
  const sentHousehold = { ...head, houseNum: '', remark: '养狗', familyMemberList: createMembers('王秀英') }
  const status = { uploadStatus: '未上传' }
  await addModel('familyFile', {
    id: 5,
    headCertNum: certNumId,
    ...status,
    data: JSON.stringify(sentHousehold),
  })
  // The first attempt fails, so row 5 has been tried under its former head but has no `itemId`.
  // The edit below then gives it another head.
  await sample.disturb({ path: 'appUploadFamform', answer: 'drop', times: 1 })
  await uploadRecords('household', [{ id: 5 }])
  const editedHousehold = { ...sentHousehold, headResidentName: '李强', headCertNum: '33010619610914003X' }
  await editRow('familyFile', 5, {
    headCertNum: editedHousehold.headCertNum,
    data: JSON.stringify(editedHousehold),
  })

  // Row 6 plays the colleague: it brings a household with the former head to the server. It has to
  // be uploaded before it is deleted, and afterwards row 5 is the only household left here to
  // which the download could wrongly attach it.
  await addModel('familyFile', { id: 6, ...head, data: JSON.stringify({ ...household, remark: '独居' }) })
  await uploadRecords('household', [{ id: 6 }])
  await softDeleteModel('familyFile', 'id = 6')
  const { account, password, url } = sample
  await synchronise({ ...readSyncForm(), account, password, posturl: url, dataType: ['3'] })
  // An `itemId` here would mean that row 5 had taken over the colleague's record, and its next
  // upload could overwrite that. The edited head must survive too.
  expect(await findModel('familyFile', 'id = 5')).toMatchObject([
    { itemId: null, headCertNum: editedHousehold.headCertNum },
  ])
})

it('stores the number of a new archive in the resident’s unsent household', async () => {
  // Two members have the same name. Only the other one signed the second contract.
  const { residentName } = resident
  const members = [{ residentName, certNumId: '1' }, resident, { residentName: '李强', infoNum: 'L1' }]
  // The first two lines carry nothing but the same name, so a name alone doesn't tell whose line
  // it is.
  const contractLines = [{ residentName }, { residentName }, members[2]]
  const contractFormList = [
    { contractItemList: contractLines },
    { contractItemList: contractLines.slice(0, 1) },
  ]
  const data = JSON.stringify({ familyMemberList: members, contractFormList })
  await addModel('familyFile', { id: 5, ...head, data })
  await addModel('profile', { id: 1, ...resident, data: JSON.stringify(resident) })
  // Only the archive is uploaded. The household's row has to be changed along with it, both in its
  // members and in the lines of its contracts.
  await uploadRecords('profile', [{ id: 1 }])

  const [{ infoNum } = {}] = await getServerRecords('archive')
  const [row] = await findModel('familyFile')
  // The first contract has as many lines of that name as there are members, and its second line
  // gets the number, like the second member. The single line of the other contract stays without
  // one, and L1 is left as it was.
  const expectedNumbers = [undefined, infoNum, 'L1']
  const { familyMemberList, contractFormList: contracts } = parseHousehold(row!.data)!
  const getArchiveNumbers = (list: readonly StoredRecord[]) => list.map((one) => one.infoNum)
  expect(getArchiveNumbers(familyMemberList)).toEqual(expectedNumbers)
  expect(contracts.map(({ contractItemList }) => getArchiveNumbers(contractItemList))).toEqual([
    expectedNumbers,
    [undefined],
  ])
})

it('sends only the newest of several archives of one resident', async () => {
  // Rows 1 and 3 have a blank in front of the number and row 2 has none, yet all three count as
  // one resident. Rows 1 and 3 also share the newest time, 9, so the tie has to be settled: the
  // first is sent, and 2 and 3 are reported as failed.
  const archives = [9, 5, 9].map((lastTime, i) => ({
    id: i + 1,
    certNumId: i === 1 ? certNumId.toLowerCase() : ` ${certNumId}`.slice(i % 2),
    lastTime,
    data: JSON.stringify({ ...resident, phoneNum: String(i) }),
  }))
  await addModel('profile', archives)
  const { success, failed } = await uploadRecords('profile', archives)
  expect([success, failed.map(({ id }) => id)]).toEqual([1, [2, 3]])
  expect(await getServerRecords('archive')).toMatchObject([{ phoneNum: '0' }])
})

it('replaces the server’s archive by a second one that the doctor uploads', async () => {
  // The id serves as `lastTime` too, which makes the second archive the newer one.
  const saveArchive = (id: number, phoneNum: string) =>
    addModel('profile', { id, ...resident, lastTime: id, data: JSON.stringify({ ...resident, phoneNum }) })
  await saveArchive(1, '1')
  await uploadRecords('profile', [{ id: 1 }])
  await saveArchive(2, '2')
  expect(await uploadRecords('profile', [{ id: 2 }])).toMatchObject({ success: 1, failed: [] })
  // The older archive can't take the server's record back once the second has replaced it.
  expect((await uploadRecords('profile', [{ id: 1 }])).failed).toMatchObject([{ id: 1 }])
  const [archive, ...others] = await getServerRecords('archive')
  expect([archive!.phoneNum, others]).toEqual(['2', []])
  const rows = await findModel('profile', 'true ORDER BY id')
  // The server's identifier moves from the first row to the second, so two local rows never claim
  // the same record.
  expect(rows.map(({ itemId }) => itemId)).toEqual([null, archive!.id])
})

it.each([
  ['the doctor keeps the device’s members', 0, 2, '未上传', '1户保留本机数据待重新上传'],
  ['the doctor accepts the server’s members', 1, 1, '已上传', '1户已按您的选择采用服务器成员'],
])(
  'asks about members whom the server’s reply lacks: %s',
  async (_what, choice, count, uploadStatus, note) => {
    await addModel('familyFile', { id: 5, ...head, data: JSON.stringify(household) })
    const familyMemberList = createMembers('王秀英')
    // This prepared answer confirms the household under the id 77 but names only one of the two
    // members sent, which raises the question.
    const body = { code: 200, data: [{ code: '0', data: { ...household, id: '77', familyMemberList } }] }
    await sample.disturb({ path: 'appUploadFamform', answer: 'reply', body })
    let questions: SyncConflict[] = []
    // Runs in the middle of the household's upload. If the inner upload had to queue behind the
    // outer one, each would wait for the other and the test would time out.
    const answerQuestions = async (conflicts: SyncConflict[]): Promise<ConflictDecisions> => {
      questions = conflicts
      // Another upload doesn't have to wait for the doctor's answer.
      await uploadRecords('profile', [])
      // The case's number picks the choice by its position: 0 keeps the device's members, 1 takes
      // the server's.
      return Object.fromEntries(conflicts.map((one) => [one.conflictId, one.choices[choice]!.key]))
    }
    expect((await uploadRecords('household', [{ id: 5 }], { ask: answerQuestions })).message).toBe(
      `上传成功，${note}`,
    )
    expect(questions[0]?.conflictDetailText).toContain('服务器缺少：李强。')
    const [row] = await findModel('familyFile', 'id = 5')
    // The row is linked to record 77 whatever the doctor decides. Only the rest differs: two
    // members and still to be uploaded, or one member and done.
    expect(row).toMatchObject({ itemId: '77', uploadStatus })
    expect(parseRecord(row!.data)?.familyMemberList).toHaveLength(count)
  },
)
