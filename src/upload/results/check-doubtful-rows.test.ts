/** Two doctors look after half of the grids each. The server shows them only the records of their own grids. */
import { beforeEach, expect, it, vi } from 'vitest'
import { getPasswordDigest } from '@/api/credentials'
import { generateLocalRowId } from '@/common/row-ids'
import { toRecords, toText } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import { businessTables } from '@/database/business-tables'
import { addModel, editRow, findModel } from '@/database/connection'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { correctResidentInRecords } from '@/records/correct-resident'
import { withServerKeys } from '@/records/server-keys'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { markRecordsWithChangedIdNumber } from '@/sync/changed-id-numbers'
import { requeueHeadsWithoutHouseNumber } from '@/sync/house-numbers'
import { readSyncForm } from '@/sync/sync-form'
import { synchronise } from '@/sync/synchronise'
import type { FaultRule } from '../../../sample/faults'
import { useSampleServer } from '../../../sample/testing'
import { installTestDevice } from '../testing'
import { type UploadKindName, uploadRecords } from '../upload'
import { useUploadAll } from '../upload-all/use-upload-all'

/**
 * The order matters. An account's position in this list is the index that getDoctorIndex returns
 * for the grids of that doctor, and a later test relies on that through
 * `DOCTOR_ACCOUNTS.indexOf(account)`.
 */
const DOCTOR_ACCOUNTS = ['liguodong', 'chenxiulan'] as const
const [ownAccount, colleagueAccount] = DOCTOR_ACCOUNTS
/**
 * The last digit of the grid number decides the doctor. A grid that ends in 4 gives 0, the doctor
 * of this device, and one that ends in 7 gives 1, the colleague. A record without `divisionId`
 * gives NaN, which equals neither index, so searches that compare with 0 or 1 skip it.
 */
const getDoctorIndex = ({ divisionId }: StoredRecord) => Number(String(divisionId).slice(-1)) % 2

const sample = useSampleServer()
/**
 * Replaced before each test. Its recorded requests and questions pile up within a test, so a
 * helper that counts them has to empty the list first.
 */
let device: Awaited<ReturnType<typeof installTestDevice>>
/** Parts of addresses. Their requests reach the server, but get a web page as the reply. */
let unansweredPaths: string[]
/** Runs while the server is asked about a resident. */
let duringServerCheck: (() => Promise<unknown>) | undefined

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  unansweredPaths = []
  duringServerCheck = undefined
  // Each reply of the server passes through this callback, which makes it the one place where a
  // test can act between the server's answer and the app's reading of it.
  device = await installTestDevice({ ...sample, account: ownAccount }, async (address, getReplyText) => {
    // The reply is fetched before anything else. So the server has already dealt with the request
    // when the hook runs or the web page is substituted, and what the hook changes can't influence
    // this answer.
    const text = await getReplyText()
    if (address.includes('suifang')) await duringServerCheck?.()
    if (unansweredPaths.some((part) => address.includes(part))) return '<html>'
    return text
  })
  // Vitest runs a function that `beforeEach` returns after the test. It restores the console, but
  // not a clock that a test has set, so such a test has to call `vi.useRealTimers()` itself.
  return () => vi.restoreAllMocks()
})

/**
 * The account may differ from the one that the device was installed with. The named fields come
 * after the spread, so they win over whatever the stored form holds. `dataType` takes the codes of
 * the kinds to fetch, such as '4' for hypertension visits and '6' for general ones.
 */
const synchroniseAs = (account: string, ...dataType: string[]) =>
  synchronise({ ...readSyncForm(), account, password: sample.password, posturl: sample.url, dataType })

/**
 * The highest id wins if several rows share the ID number. The cast hides that nothing may be
 * found: the result is then undefined, and a caller that reads its `id` throws.
 */
const findLatestRow = async (table: string, certNumId: unknown) => {
  const [row] = await findModel(table, 'certNumId = ? ORDER BY id DESC', [certNumId])
  return row as StoredRecord & { id: number; data: string }
}

/**
 * Lays the changes over the stored JSON and queues the row for upload. It passes no other columns,
 * so a test that changes a value which is also a column, such as `divisionId`, has to edit that
 * column separately.
 */
const editRecord = async (table: string, { id, data }: { id: number; data: string }, changes: object) =>
  editRow(table, id, {
    uploadStatus: '未上传',
    lastTime: Date.now(),
    data: JSON.stringify({ ...parseRecord(data), ...changes }),
  })

type ColleagueRecordKind = 'profile' | 'household' | 'hypertension' | 'general'

/**
 * Posts straight to the server without the app's upload functions, as a second device would.
 * `fetch` doesn't reject on an error status and the response isn't looked at, so a refused upload
 * shows only in the expectations that follow.
 */
async function uploadAsColleague(record: StoredRecord, kind: ColleagueRecordKind = 'profile') {
  const { password, url } = sample
  const pwd = getPasswordDigest({ account: colleagueAccount, password, passwordMd5: '' })
  // Each kind has its own path and its own name for the list in the body. For 'household', the
  // record goes to `contract/appUploadFamform` as `familyList: [record]`. The cast is needed
  // because TypeScript would otherwise infer an array of strings of unknown length.
  const [path, list] = {
    profile: ['checklst/uploadBaseInfo', 'basicInfoList'],
    household: ['contract/appUploadFamform', 'familyList'],
    hypertension: ['follow/appUploadHyptensFollowUp', 'followUpList'],
    general: ['follow/appUploadCommonFollowUp', 'dataList'],
  }[kind] as [string, string]
  const body = JSON.stringify({
    account: colleagueAccount,
    pwd,
    deviceId: 'T2',
    [list]: [withServerKeys(kind, record)],
  })
  await fetch(`${url}/korvel-sys/upload/${path}`, { method: 'POST', body })
}

/**
 * Returns the first named archive in the grids of that doctor, as the server has it now. Once a
 * test has moved this resident to a colleague, the same call finds someone else, so tests keep the
 * result from before the move.
 */
async function getArchiveOfDoctor(doctorIndex: number) {
  const archives = await sample.records<StoredRecord>('archive')
  return archives.find((archive) => getDoctorIndex(archive) === doctorIndex && archive.residentName)!
}

it.each([
  ['the archive wasn’t edited here', {}, { company: '县第一小学' }],
  [
    'the archive was edited here, too',
    { contactName: '李梅' },
    { company: '县第一小学', contactName: '李梅' },
  ],
])('keeps a resident’s move to a colleague when %s', async (_what, changes, expected) => {
  const resident = await getArchiveOfDoctor(0)
  const { divisionId } = await getArchiveOfDoctor(1)
  await synchroniseAs(ownAccount, '2')
  // The whole archive is sent with a new grid and a new company. From here on, the server no
  // longer shows it to the doctor of this device, and the next synchronisation has to notice its
  // absence.
  await uploadAsColleague({ ...resident, divisionId, company: '县第一小学' })
  // In the first case `changes` is empty and the row stays as synchronised. That it waits for
  // upload afterwards is then the work of the synchronisation alone.
  if (Object.keys(changes).length)
    await editRecord('profile', await findLatestRow('profile', resident.certNumId), changes)
  await synchroniseAs(ownAccount, '2')

  const row = await findLatestRow('profile', resident.certNumId)
  expect(row.uploadStatus).toBe('未上传')
  // Without a readable answer about the resident, the upload has to hold the row back. The same
  // row goes through as soon as the check is answered.
  unansweredPaths = ['suifang']
  expect((await uploadRecords('profile', [row])).message).toContain('请核对后再上传')
  unansweredPaths = []
  await uploadRecords('profile', [row])
  // Matching against a list of one also requires that the server has exactly one archive with this
  // number. In the second case it must combine both sides: the company from the colleague and the
  // contact from this device.
  expect(await sample.records('archive', String(resident.certNumId))).toMatchObject([
    { divisionId, ...expected },
  ])
  // The local row has to take over the new grid as well, or it would still claim the resident for
  // the former one.
  expect(await findLatestRow('profile', resident.certNumId)).toMatchObject({
    uploadStatus: '已上传',
    divisionId,
  })
})

it.each([
  ['has another ID number there', '110101196003153139'],
  ['is only visible to that colleague', undefined],
])(
  'asks before it overwrites the archive of a resident who has moved to a colleague and %s',
  async (_what, number) => {
    const resident = await getArchiveOfDoctor(0)
    const { divisionId } = await getArchiveOfDoctor(1)
    await synchroniseAs(ownAccount, '2')
    // In the first case the colleague uploads the archive under the other number, so a search for
    // the old number can't lead to it. In the second the number stays as it was, and the reply set
    // up below hides the archive instead.
    const certNumId = number ?? toText(resident.certNumId)
    await uploadAsColleague({ ...resident, certNumId, divisionId, company: '县第一小学' })
    if (!number) await sample.disturb({ path: 'suifang', answer: 'reply', body: { code: 200, data: null } })
    await synchroniseAs(ownAccount, '2')

    const [unchangedRow] = await findModel<{ id: number }>('profile', "uploadStatus = '已上传'")
    // Uploads the same selection twice and returns how many questions that raised. The row is read
    // afresh on each call, because its state may have changed in between. Exactly one failure per
    // upload means that the archive is held back while an unchanged row sent along does no harm.
    const uploadTwiceAndCountQuestions = async (...otherRows: { id: number }[]) => {
      device.feedback.questions.length = 0
      const row = await findLatestRow('profile', resident.certNumId)
      for (const _ of ['first upload', 'second upload'])
        expect((await uploadRecords('profile', [row, ...otherRows])).fail).toBe(1)
      return device.feedback.questions.length
    }
    // The archive hasn't been edited here. Selected together with another row, it is held back
    // without a question. Selected alone, it raises one question per upload, hence 2. No answer is
    // queued, which counts as declining, so both uploads still fail.
    expect(await uploadTwiceAndCountQuestions(unchangedRow!)).toBe(0)
    expect(await uploadTwiceAndCountQuestions()).toBe(2)
    // "一键上传" doesn't ask about a single record, because the doctor hasn't selected it.
    const { loadWaitingRows, uploadAll } = useUploadAll()
    await loadWaitingRows()
    await uploadAll()
    // The last call of the helper emptied the list and left 2 questions in it. A count that is
    // still 2 shows that uploading everything has added none.
    expect(device.feedback.questions).toHaveLength(2)
    await editRecord('profile', await findLatestRow('profile', resident.certNumId), { contactName: '李梅' })
    // After an edit there is something of the doctor's own to lose, and the question now comes
    // even if another row is selected too: 2 again, where the same selection gave 0 before.
    expect(await uploadTwiceAndCountQuestions(unchangedRow!)).toBe(2)
    // The colleague's version has survived all these uploads, since nobody agreed to overwrite it.
    expect(await sample.records('archive', certNumId)).toMatchObject([{ divisionId, company: '县第一小学' }])
  },
)

it('merges a new archive with the one on the server, but asks first if the names differ', async () => {
  const { certNumId, residentName, nation, phoneNum } = await getArchiveOfDoctor(1)
  // The short phone number differs from the one on the server on purpose. It shows later whether
  // the value of this device or that of the server has won.
  const archive = { certNumId, residentName, phoneNum: '1390000' }
  // Fills the columns from the same form as the JSON, so that both name the same resident. It
  // returns just the id, which is all that the upload needs to find the row.
  const saveArchive = async (form: StoredRecord) => {
    const id = generateLocalRowId()
    const [name, number] = [form.residentName, form.certNumId].map(String)
    const columns = { residentName: name, certNumId: number, uploadStatus: '未上传', lastTime: 1 }
    await addModel('profile', { ...columns, id, data: JSON.stringify(form) })
    return { id }
  }
  // The ID number is mistyped and belongs to another resident.
  const archiveWithWrongNumber = await saveArchive({ ...archive, residentName: '王不同' })
  // The first upload only holds the archive back. The second one asks, so two uploads lead to the
  // single question expected below. Both messages have to give the name on the server, by which
  // the doctor can recognise a mistyped number.
  for (const _ of ['held back', 'asked'])
    expect((await uploadRecords('profile', [archiveWithWrongNumber])).message).toContain(
      `的档案是“${residentName}”`,
    )
  expect(device.feedback.questions).toMatchObject([{ confirm: '仍要上传' }])
  expect(await sample.records('archive', String(certNumId))).toMatchObject([{ residentName, phoneNum }])
  const row = await findLatestRow('profile', certNumId)
  // With the name corrected in the column and in the JSON, the same row no longer conflicts. It is
  // merged without a question: the phone number comes from this device, and `nation`, which the
  // local form lacks, from the server.
  await editRow('profile', row.id, { residentName: String(residentName), data: JSON.stringify(archive) })
  expect((await uploadRecords('profile', [row])).message).toContain('1位居民在服务器上已有档案')
  expect(await sample.records('archive', String(certNumId))).toMatchObject([{ ...archive, nation }])

  // The doctor confirms the new name. The upload keeps all other values of the server's archive.
  const otherResident = await getArchiveOfDoctor(0)
  const renamedArchive = { certNumId: otherResident.certNumId, residentName: '王不同' }
  const archiveToConfirm = await saveArchive(renamedArchive)
  // The answer is queued before both uploads. The first one asks nothing and leaves it there for
  // the second.
  device.feedback.answers.push(true)
  for (const _ of ['held back', 'asked']) await uploadRecords('profile', [archiveToConfirm])
  const [serverArchive] = await sample.records('archive', String(otherResident.certNumId))
  expect(serverArchive).toMatchObject({ ...renamedArchive, nation: otherResident.nation })
})

// All three replies are clear answers that no archive exists, even the refusal. They must not be
// confused with a failed check, which holds the archive back, as a later test shows.
it.each([
  [
    'an empty archive',
    { code: 200, data: [{ code: 200, body: { type: 1, basicInfoVO: { id: null, certNumId: null } } }] },
  ],
  ['null', { code: 200, data: null }],
  ['a refusal', { code: 500, msg: '查无此人' }],
])('uploads a new archive unchanged if the search for an existing one returns %s', async (_what, body) => {
  await sample.disturb({ path: 'suifang', answer: 'reply', body })
  const archive = { certNumId: '330106195203080016', residentName: '王秀英' }
  // The row is added without an id, so it has to be read back before it can be uploaded.
  await addModel('profile', { ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) })
  const row = await findLatestRow('profile', archive.certNumId)
  expect((await uploadRecords('profile', [row])).message).toBe('成功：1条，失败：0条')
  const [serverArchive] = await sample.records('archive', archive.certNumId)
  expect(serverArchive).toMatchObject(archive)
  // The local form has just two values. A `company` on the server would mean that the upload had
  // added fields of its own.
  expect(serverArchive).not.toHaveProperty('company')
})

it('lists only the first five names in a question about six residents', async () => {
  await sample.disturb({ path: 'suifang', answer: 'drop' })
  // The index starts at 0, so the ID numbers end in 0 to 5 while the row ids run from 1 to 6.
  // Different numbers make these six residents rather than six copies of one.
  const rows = ['甲', '乙', '丙', '丁', '戊', '己'].map((residentName, id) => {
    const archive = { residentName, certNumId: `33010619520308001${id}` }
    return { id: id + 1, ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) }
  })
  await addModel('profile', rows)
  for (const _ of ['held back', 'asked']) await uploadRecords('profile', rows)
  // Six unanswered checks lead to one question, not six. It names the first five residents and
  // gives the total, so 己 is missing from the text.
  expect(device.feedback.questions).toMatchObject([
    { content: expect.stringContaining('甲、乙、丙、丁、戊 等 6 人：没有问到') },
  ])
})

it('restores no archive that the doctor deletes during the check on the server', async () => {
  const { certNumId, residentName } = await getArchiveOfDoctor(1)
  const archive = { certNumId: toText(certNumId), residentName: toText(residentName) }
  await addModel('profile', { id: 1, ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) })
  // The row is marked as deleted after the server has answered but before the app gets the answer.
  // An upload that then wrote back the row as it had read it would undo the deletion.
  duringServerCheck = () => editRow('profile', 1, { is_deleted: 1 })
  await uploadRecords('profile', [{ id: 1 }])
  // The condition `true` selects all rows, deleted ones included. It would therefore also reveal a
  // second row that the upload had inserted in place of the deleted one.
  expect(await findModel('profile', 'true')).toMatchObject([{ id: 1, is_deleted: 1 }])
})

// None of these outcomes says whether the resident has an archive. An object in place of the list
// counts as no answer, unlike `data: null` in the test above, and so does an archive whose ID
// number isn't the one that was asked for.
it.each<[string, Partial<FaultRule>]>([
  ['gets no reply', { answer: 'drop' }],
  ['is refused by a busy server', { answer: 'status', status: 503 }],
  ['returns a web page', { answer: 'rubbish' }],
  ['is rejected as one of too many requests', { answer: 'status', status: 429 }],
  ['is blocked by a proxy', { answer: 'status', status: 403 }],
  ['returns an object instead of a list', { answer: 'reply', body: { code: 200, data: {} } }],
  [
    'returns another resident’s archive',
    {
      answer: 'reply',
      body: { code: 200, data: [{ body: { type: 1, basicInfoVO: { certNumId: '330106197011231231' } } }] },
    },
  ],
])(
  'holds back a new archive until the doctor insists, if the check on the server %s',
  async (_what, rule) => {
    // The rule comes last, so its `answer` replaces 'drop', while `path` comes from here in all
    // cases.
    await sample.disturb({ path: 'suifang', answer: 'drop', ...rule })
    const archive = { certNumId: '330106195203080016', residentName: '王秀英' }
    await addModel('profile', { ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) })
    const row = await findLatestRow('profile', archive.certNumId)
    expect((await uploadRecords('profile', [row])).message).toContain('没有问到服务器')
    device.feedback.answers.push(true)
    expect((await uploadRecords('profile', [row])).message).toBe('成功：1条，失败：0条')
  },
)

it.each<[UploadKindName, string, string, StoredRecord]>([
  ['general', 'commonFollowUp', '6', { followupDate: '2026-05-06', height: '171' }],
  ['contract', 'personSign', '5', { contractDocId: 'D1', signaTime: '2026-05-06' }],
])(
  'doesn’t conclude from a synchronisation of other grids whether a record arrived: %s',
  async (name, table, code, form) => {
    const { certNumId, residentName, divisionId } = await getArchiveOfDoctor(0)
    const record = { certNumId, residentName, divisionId, ...form }
    // Only one of the two dates exists per case. For 'general', `day` is a timestamp and
    // `signaTime` stays undefined; for 'contract' it is the other way round. The branch below
    // relies on this to fill only columns of the table in question.
    const [day, signaTime] = [form.followupDate, form.signaTime].map(
      (value) => value && Date.parse(String(value)),
    )
    await addModel(table, {
      ...{ id: generateLocalRowId(), certNumId, residentName, divisionId, uploadStatus: '未上传' },
      ...(day ? { followupDate: day } : { signaTime, validTermYear: signaTime, contractDocId: 'D1' }),
      data: JSON.stringify(record),
    } as never)
    // The sample may already hold records of this resident, so the test compares with this count
    // instead of expecting a fixed number.
    const countBefore = (await sample.records(name as 'general', String(certNumId))).length
    // The record arrives on the server, but the device gets a reply that it can't read. From its
    // point of view, the record may or may not be there.
    unansweredPaths = ['/upload/']
    await uploadRecords(name, [await findLatestRow(table, certNumId)])
    unansweredPaths = []
    await synchroniseAs(colleagueAccount, code)
    // The next uploads have to run under the doctor's own account, whichever one the
    // synchronisation for the colleague has left in the cache.
    setCachedConfig('loginInfo', {
      account: ownAccount,
      passwordMd5: getPasswordDigest({ ...sample, account: ownAccount, passwordMd5: '' }),
    })
    expect((await uploadRecords(name, [await findLatestRow(table, certNumId)])).message).toContain(
      '请先同步数据',
    )
    // The doctor is asked whether to upload the record anyway, and declines.
    expect((await uploadRecords(name, [await findLatestRow(table, certNumId)])).message).toContain(
      '请先同步数据',
    )
    expect(device.feedback.questions.at(-1)).toMatchObject({ confirm: '仍要上传' })

    // The server omits the grid of some visits, so it has to come from the archive.
    await synchroniseAs(ownAccount, '2', code)
    expect(await findLatestRow(table, certNumId)).toMatchObject({ reason: '', uploadStatus: '已上传' })
    // Exactly one more than before: the record that arrived with the unanswered upload was
    // recognised, and none of the later attempts has added a second.
    expect(await sample.records(name as 'general', String(certNumId))).toHaveLength(countBefore + 1)
  },
)

it('resends a lost visit even if another doctor has synchronised the grid on this device', async () => {
  const { certNumId, residentName, divisionId } = await getArchiveOfDoctor(0)
  await synchroniseAs(ownAccount, '2', '6')
  await synchroniseAs('demo', '2', '6')
  // A date this far ahead can't coincide with a visit in the sample, so the visit can be told from
  // the others by its date alone.
  const visit = { certNumId, residentName, divisionId, followupDate: '2099-05-06' }
  await addModel('commonFollowUp', {
    ...{
      id: 1,
      certNumId: toText(certNumId),
      residentName: toText(residentName),
      divisionId: toText(divisionId),
    },
    ...{ followupDate: Date.parse(visit.followupDate), uploadStatus: '未上传', data: JSON.stringify(visit) },
  })
  // Only the first upload request is dropped. The doctor's own synchronisation then shows that the
  // visit is missing on the server, so the second attempt may send it without a question, although
  // another account was the last to synchronise before the loss.
  await sample.disturb({ path: 'upload/', answer: 'drop', times: 1 })
  await uploadRecords('general', [{ id: 1 }])
  await synchroniseAs(ownAccount, '6')
  expect((await uploadRecords('general', [{ id: 1 }])).message).toBe('成功：1条，失败：0条')
})

it.each([
  ['the former grid', 'wasn’t uploaded', ownAccount],
  ['the new grid', 'wasn’t uploaded', colleagueAccount],
  ['the former grid', 'was uploaded', ownAccount],
])(
  'doesn’t send a visit twice if the synchronisation after its unanswered upload covers only %s, and the resident’s move %s',
  async (_what, move, account) => {
    const visits = await sample.records<StoredRecord>('hypertension')
    const { certNumId, residentName } = visits.find((one) => getDoctorIndex(one) === 0)!
    const divisionId = toText((await getArchiveOfDoctor(1)).divisionId)
    // Both accounts fetch their archives, so the device knows the residents of the former grid and
    // of the new one.
    await synchroniseAs(colleagueAccount, '2')
    await synchroniseAs(ownAccount, '2', '4')
    const archive = await findLatestRow('profile', certNumId)
    // The grid is kept in the JSON and in a column, and both have to change for the move to be
    // consistent. In the first two cases the move stays on this device, so the server still has
    // the resident in the former grid.
    await editRecord('profile', archive, { divisionId })
    await editRow('profile', archive.id, { divisionId })
    if (move === 'was uploaded') await uploadRecords('profile', [archive])
    const visit = { certNumId, residentName, divisionId, followupDate: '2099-05-06', sltIntake: '2' }
    await addModel('followUp', {
      ...{ id: 1, certNumId: toText(certNumId), residentName: toText(residentName), divisionId, type: 1 },
      ...{
        followupDate: Date.parse(visit.followupDate),
        uploadStatus: '未上传',
        data: JSON.stringify(visit),
      },
    })
    unansweredPaths = ['/upload/']
    await uploadRecords('hypertension', [{ id: 1 }])
    unansweredPaths = []

    // Some servers omit the grid of visits, so it has to come from the archive.
    const hyptensFollowUp = visits
      .filter((one) => getDoctorIndex(one) === DOCTOR_ACCOUNTS.indexOf(account))
      .map((one) => ({ ...withServerKeys('hypertension', one), divisionId: '' }))
    const body = { code: 200, data: { hyptensFollowUp, diabatesFollowUp: [], pages: 1 } }
    await sample.disturb({ path: 'followUpData', answer: 'reply', body })
    await synchroniseAs(account, '4')
    // The device must not take the missing visit for a lost one. A second copy would make the
    // count below 2.
    await uploadRecords('hypertension', [{ id: 1 }])
    const serverVisits = await sample.records<StoredRecord>('hypertension', toText(certNumId))
    expect(serverVisits.filter(({ followupDate }) => followupDate === visit.followupDate)).toHaveLength(1)
  },
)

it.each([
  ['hypertension', 'followUp', '4', 'sltIntake'],
  ['general', 'commonFollowUp', '6', 'height'],
] as const)(
  'keeps a colleague’s changes to the visits of a resident who has moved: %s',
  async (name, table, code, field) => {
    const visits = (await sample.records<StoredRecord>(name)).filter((one) => getDoctorIndex(one) === 0)
    // The resident needs at least two visits in the sample, because one of them is uploaded alone
    // further down by its index 1.
    const { certNumId } = visits[0]!
    const visitsOfResident = visits.filter((one) => one.certNumId === certNumId)
    const [archive] = await sample.records<StoredRecord>('archive', String(certNumId))
    const { divisionId } = await getArchiveOfDoctor(1)
    await synchroniseAs(ownAccount, '2', code)
    await uploadAsColleague({ ...archive, divisionId })
    // The value '9' marks the colleague's version of each visit. If it is still there at the end,
    // no upload from this device has overwritten it.
    for (const visit of visitsOfResident)
      await uploadAsColleague({ ...visit, divisionId, [field]: '9' }, name)
    await synchroniseAs(ownAccount, code)

    const findRowsOfResident = () => findModel<{ id: number }>(table, 'certNumId = ?', [certNumId])
    expect(await findRowsOfResident()).toMatchObject(visitsOfResident.map(() => ({ uploadStatus: '未上传' })))
    // If the server's archive has no grid, the doctor has to decide.
    const basicInfoVO = { ...archive, divisionId: '' }
    const body = { code: 200, data: [{ code: 200, body: { type: 1, basicInfoVO } }] }
    // Affects one check only and just the general visits. All visits of the resident fail in that
    // upload, and the next one gets the real archive with its grid.
    if (name === 'general') await sample.disturb({ path: 'suifang', answer: 'reply', body, times: 1 })
    if (name === 'general')
      expect((await uploadRecords(name, await findRowsOfResident())).fail).toBe(visitsOfResident.length)
    // A visit that is uploaded alone doesn't overwrite the colleague's changes either.
    expect((await uploadRecords(name, [(await findRowsOfResident())[1]!])).fail).toBe(0)
    expect((await uploadRecords(name, await findRowsOfResident())).fail).toBe(0)
    expect(await findRowsOfResident()).toMatchObject(
      visitsOfResident.map(() => ({ uploadStatus: '已上传', divisionId })),
    )
    const serverVisits = await sample.records<StoredRecord>(name, String(certNumId))
    expect(serverVisits).toMatchObject(visitsOfResident.map(() => ({ divisionId, [field]: '9' })))
  },
)

it('checks an archive on the server only if its grid was handed over, and keeps a colleague’s corrections', async () => {
  const resident = await getArchiveOfDoctor(0)
  // Makes one edit, uploads it and returns how many requests about a resident that took. The
  // requests are cleared first, so those of the synchronisations don't count.
  const uploadEditAndCountServerChecks = async (contactName: string) => {
    device.requests.length = 0
    await editRecord('profile', await findLatestRow('profile', resident.certNumId), { contactName })
    await uploadRecords('profile', [await findLatestRow('profile', resident.certNumId)])
    return device.requests.filter(({ url }) => url.includes('suifang')).length
  }
  await synchroniseAs(ownAccount, '2')
  await synchroniseAs(colleagueAccount, '2')
  // The archive came with the doctor's own synchronisation. That a colleague's grids were fetched
  // afterwards must not look like a handover, so no check is due.
  expect(await uploadEditAndCountServerChecks('李强')).toBe(0)

  await uploadAsColleague({ ...resident, company: '县第一小学' })
  // The server returns nothing, because the doctor's only grid was handed over.
  await sample.disturb({ path: 'baseInfoData', answer: 'reply', body: { code: 200, data: [] } })
  await synchroniseAs(ownAccount, '2')
  expect(await uploadEditAndCountServerChecks('李梅')).toBe(1)
  const serverArchives = await sample.records('archive', toText(resident.certNumId))
  expect(serverArchives).toMatchObject([{ company: '县第一小学', contactName: '李梅' }])
})

it('asks before it overwrites a visit in a grid that a colleague may have taken over', async () => {
  const visits = (await sample.records<StoredRecord>('general')).filter((one) => getDoctorIndex(one) === 0)
  const [visit] = visits
  const findVisitRow = async () => {
    const [row] = await findModel('commonFollowUp', 'itemId = ?', [toText(visit!.id)])
    return row as StoredRecord & { id: number; data: string }
  }
  // The first synchronisation is dated one day back (86,400,000 ms), so that it clearly lies
  // before the second. Without fake timers, `setSystemTime` replaces only the date, and requests
  // and delays go on as usual.
  vi.setSystemTime(Date.now() - 86_400_000)
  await synchroniseAs(ownAccount, '2', '6')
  vi.useRealTimers()
  await uploadAsColleague({ ...visit, height: '171' }, 'general')
  // From the grid that the doctor keeps, the server returns only a later visit.
  const visitInKeptGrid = visits.find((one) => one.divisionId !== visit!.divisionId)!
  const records = [withServerKeys('general', { ...visitInKeptGrid, followupDate: '2099-05-06' })]
  const body = { code: 200, data: { records, pages: 1 } }
  await sample.disturb({ path: 'commonFollowUpData', answer: 'reply', body })
  await synchroniseAs(ownAccount, '6')
  await editRecord('commonFollowUp', await findVisitRow(), { mentalState: '2' })
  expect(await uploadRecords('general', [await findVisitRow()])).toMatchObject({ fail: 1 })
  expect(device.feedback.questions.at(-1)).toMatchObject({
    confirm: '仍要上传',
    content: expect.stringContaining('请先同步个人档案'),
  })
  const serverVisits = await sample.records<StoredRecord>('general', toText(visit!.certNumId))
  expect(serverVisits.find(({ id }) => id === visit!.id)).toMatchObject({ height: '171' })
  // The archives show that the grid wasn't handed over, but merely has no new visits.
  await synchroniseAs(ownAccount, '2')
  // The same row that was held back before now goes through, with no answer from the doctor in
  // between. What the synchronised archives say about the grid is enough.
  expect(await uploadRecords('general', [await findVisitRow()])).toMatchObject({ fail: 0 })
})

it('sends a visit that the server has lost, although its resident has moved to a colleague', async () => {
  const resident = await getArchiveOfDoctor(0)
  const { certNumId, residentName, divisionId } = resident
  // The server never had a visit with this id. Together with the status 已上传 below, the row looks
  // like one that was uploaded once and has since disappeared from the server.
  const visit = { certNumId, residentName, divisionId, id: '1734567890123456789', followupDate: '2099-05-06' }
  await addModel('followUp', {
    ...{ id: 1, certNumId: String(certNumId), residentName: String(residentName), type: 1 },
    ...{ itemId: visit.id as never, followupDate: Date.parse(visit.followupDate), uploadStatus: '已上传' },
    ...{ divisionId: String(divisionId), data: JSON.stringify(visit) },
  })
  // The move gives a second explanation why the visit is missing from the next synchronisation.
  // The upload has to find out that the server doesn't have it, rather than put it down to the new
  // grid.
  await uploadAsColleague({ ...resident, divisionId: (await getArchiveOfDoctor(1)).divisionId })
  await synchroniseAs(ownAccount, '4')
  const [unchangedVisit] = await findModel<{ id: number }>('followUp', "type = 1 AND uploadStatus = '已上传'")
  await uploadRecords('hypertension', [{ id: 1 }, unchangedVisit!])
  const serverVisits = await sample.records<StoredRecord>('hypertension', String(certNumId))
  expect(serverVisits.map(({ followupDate }) => followupDate)).toContain(visit.followupDate)
})

it('keeps a colleague’s corrections of earlier visits when the ID number was corrected here', async () => {
  const visits = await sample.records<StoredRecord>('hypertension')
  // Looks for a resident with several visits, all in the doctor's own grids. With a single visit
  // there would be no earlier one, and the failure count below would be 0.
  const { certNumId, residentName } = visits.find(({ certNumId }) => {
    const visitsOfSameResident = visits.filter((one) => one.certNumId === certNumId)
    return visitsOfSameResident.length > 1 && visitsOfSameResident.every((one) => getDoctorIndex(one) === 0)
  })!
  await synchroniseAs(ownAccount, '2', '4')
  const findRowsOfResident = () => findModel<{ id: number }>('followUp', 'residentName = ?', [residentName])
  const visitsOfResident = visits.filter((one) => one.certNumId === certNumId)
  for (const visit of visitsOfResident) await uploadAsColleague({ ...visit, sltIntake: '9' }, 'hypertension')

  const correctedIdNumber = '110101196003153139'
  const archive = await findLatestRow('profile', certNumId)
  await editRow('profile', archive.id, { certNumId: correctedIdNumber })
  // `archive` was read before the edit and still has the old number, so it serves as the state
  // before the correction. Correcting the records and marking them belong in one transaction: if
  // either fails, neither remains.
  await runInTransaction(async (tx) => {
    await correctResidentInRecords(tx, archive, { ...archive, certNumId: correctedIdNumber })
    await markRecordsWithChangedIdNumber(tx, correctedIdNumber)
  })
  // The server returns only the latest visit, so only that one can be merged and sent.
  const outcome = await uploadRecords('hypertension', await findRowsOfResident())
  expect(outcome).toMatchObject({ success: 1, fail: visitsOfResident.length - 1 })
  await synchroniseAs(ownAccount, '4')
  expect((await uploadRecords('hypertension', await findRowsOfResident())).success).toBe(
    visitsOfResident.length - 1,
  )
  // The visits are looked up under the new number and still have the colleague's value, so both
  // changes have survived: the number from here and `sltIntake` from there.
  const serverVisits = await sample.records<StoredRecord>('hypertension', correctedIdNumber)
  expect(serverVisits.map(({ sltIntake }) => sltIntake)).toEqual(visitsOfResident.map(() => '9'))
})

it('has nothing left to send when a change of the ID number is undone', async () => {
  // Starting from a contract makes sure that the resident has a row in `personSign`, one of the
  // three tables that are counted.
  const [{ certNumId }] = (await sample.records<StoredRecord>('contract')).filter(
    (one) => !getDoctorIndex(one),
  ) as [StoredRecord]
  await synchroniseAs(ownAccount, '2', '3', '4', '5')
  const tables = ['familyFile', 'followUp', 'personSign'] as const
  const countUnsentRows = () =>
    Promise.all(
      tables.map(
        async (table) => (await findModel(table, buildUnsentCondition(businessTables[table]))).length,
      ),
    )
  const correctIdNumber = async (from: unknown, to: string) => {
    const archive = await findLatestRow('profile', from)
    await editRow('profile', archive.id, { certNumId: to })
    await runInTransaction(async (tx) => {
      await correctResidentInRecords(tx, archive, { ...archive, certNumId: to })
      await markRecordsWithChangedIdNumber(tx, to)
    })
  }
  await correctIdNumber(certNumId, '110101196003153139')
  // Each of the three tables must have at least one waiting row. Otherwise the zeros at the end
  // would prove nothing for that table.
  expect(await countUnsentRows()).not.toContain(0)
  await correctIdNumber('110101196003153139', toText(certNumId))
  expect(await countUnsentRows()).toEqual([0, 0, 0])
})

it('finds the server’s archive by an ID number with a lower-case x', async () => {
  const archives = await sample.records<StoredRecord>('archive')
  const { certNumId, nation } = archives.find((one) => toText(one.certNumId).endsWith('X'))!
  const number = toText(certNumId).toLowerCase()
  // The JSON holds only the company, so the lower-case number in the column is all that the search
  // has to go by. If it missed the archive, `nation` would not be there in the result.
  await addModel('profile', { id: 1, certNumId: number, uploadStatus: '未上传', data: '{"company":"学校"}' })
  await uploadRecords('profile', [{ id: 1 }])
  expect(await sample.records('archive', toText(certNumId))).toMatchObject([{ nation, company: '学校' }])
})

it('gives a household its number once a colleague has removed its head from another household', async () => {
  const families = await sample.records<StoredRecord>('family')
  const family = families.find(
    (one) => getDoctorIndex(one) === 0 && toRecords(one.familyMemberList).length > 1,
  )!
  const [father, son] = toRecords(family.familyMemberList)
  const remainingFamily = { ...family, familyMemberList: [father] }
  await synchroniseAs(ownAccount, '2', '3')
  const [formerHousehold] = await findModel<{ id: number }>('familyFile', 'houseNum = ?', [family.houseNum])
  // The son leaves the former household on this device only. The server keeps him there until the
  // colleague uploads the smaller family further down.
  await editRow('familyFile', formerHousehold!.id, { data: JSON.stringify(remainingFamily) })
  const head = {
    headResidentName: toText(son!.residentName),
    headCertNum: toText(son!.certNumId),
    houseNum: '',
  }
  const data = JSON.stringify({ ...head, familyMemberList: [son] })
  // The head was in another household before, so the row has a last server record.
  await addModel('familyFile', { id: 1, ...head, uploadStatus: '未上传', data, serverData: data })
  await editRecord('profile', await findLatestRow('profile', son!.certNumId), { householderRel: 'y' })
  await uploadRecords('profile', [await findLatestRow('profile', son!.certNumId)])
  // The server assigns no number while it has the head in the other household.
  await synchroniseAs(ownAccount, '2', '3')
  // The archive counts as uploaded although the household got no number. Queuing it again now
  // would be pointless, because the son is still listed in the other household.
  expect(await findLatestRow('profile', son!.certNumId)).toMatchObject({ uploadStatus: '已上传' })
  await uploadAsColleague(remainingFamily, 'household')

  await synchroniseAs(ownAccount, '2', '3')
  const archive = await findLatestRow('profile', son!.certNumId)
  const [serverArchive] = await sample.records<StoredRecord>('archive', toText(son!.certNumId))
  // Changes the archive while it waits to be sent again. Sending it just to obtain the number must
  // not undo this change.
  await uploadAsColleague({ ...serverArchive, company: '县第一小学' })
  expect(archive).toMatchObject({ uploadStatus: '未上传', reason: expect.stringContaining('没有编号') })
  unansweredPaths = ['suifang']
  // The row already has a reason. A failed check must not hide it, since it tells the doctor why
  // the archive is waiting at all.
  expect((await uploadRecords('profile', [archive])).message).toContain('没有编号')
  unansweredPaths = []
  await uploadRecords('profile', [archive])
  expect((await findModel('familyFile', 'id = 1'))[0]!.houseNum).not.toBe('')
  const serverArchives = await sample.records('archive', toText(son!.certNumId))
  expect(serverArchives).toMatchObject([{ company: '县第一小学' }])
})

it('requests no numbers for households that the server already has', async () => {
  await synchroniseAs(ownAccount, '2', '3')
  // Empties the numbers on this device only. An empty local column alone must not cause archives
  // to be sent again.
  await runInTransaction((tx) => tx.execSql("UPDATE familyFile SET houseNum = ''"))
  expect(await requeueHeadsWithoutHouseNumber()).toEqual([])
})

it('keeps an edit that is made while the archive is queued again to get a house number', async () => {
  const head = { certNumId: '439921196403194804', residentName: '王秀英' }
  const data = JSON.stringify({ ...head, householderRel: 'y' })
  await addModel('profile', { id: 1, ...head, uploadStatus: '已上传', data })
  const household = JSON.stringify({ familyMemberList: [head] })
  await addModel('familyFile', { id: 1, uploadStatus: '未上传', data: household })
  // Both calls write to the same row at the same time, so the test covers an edit that falls
  // between reading and writing in the other call.
  await Promise.all([
    requeueHeadsWithoutHouseNumber(),
    editRecord('profile', { id: 1, data }, { company: '县第一小学' }),
  ])
  // `serverData` has to be the content from before the edit. If the edited form ended up there,
  // the new company would look like something that the server already has.
  expect(await findLatestRow('profile', head.certNumId)).toMatchObject({ serverData: data })
})
