/** Two doctors look after half of the villages each; the server shows each of them the records of their own. */
import { beforeEach, expect, it, vi } from 'vitest'
import { getPasswordDigest } from '@/api/credentials'
import { generateLocalRowId } from '@/common/row-id'
import { toRecords, toText } from '@/common/values'
import { setCachedConfig } from '@/config/cache'
import { businessTables } from '@/database/business-tables'
import { addModel, editRow, findModel } from '@/database/connection'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { correctResidentInRecords } from '@/records/correct-person'
import { withServerKeys } from '@/records/server-names'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { markRecordsAsRenumbered } from '@/sync/renumbered'
import { readSyncForm } from '@/sync/sync-form'
import { synchronise } from '@/sync/synchronise'
import { requeueHeadsWithoutHouseNumber } from '@/sync/unnumbered'
import type { FaultRule } from '../../../sample/faults'
import { useSampleServer } from '../../../sample/testing'
import { useUploadAll } from '../everything/use-upload-all'
import { installTestDevice } from '../testing'
import { type UploadKindName, uploadRecords } from '../upload'

/**
 * The position in this list is also the result of `villageOf` for the doctor's villages: 0 for the
 * first, 1 for the second.
 */
const DOCTORS = ['liguodong', 'chenxiulan'] as const
const [own, colleague] = DOCTORS
/**
 * Tells by the last digit of the grid who looks after it: a grid ending in 4 gives 0, one ending
 * in 3 gives 1.
 */
const villageOf = ({ divisionId }: StoredRecord) => Number(String(divisionId).slice(-1)) % 2

const sample = useSampleServer()
let device: Awaited<ReturnType<typeof installTestDevice>>
/** Parts of addresses from which no answer comes. */
let lost: string[]
/** What the doctor does while the server is asked about a resident. */
let meanwhile: (() => Promise<unknown>) | undefined

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(console, 'error').mockReturnValue()
  lost = []
  meanwhile = undefined
  // Wraps each answer that the device gets. The server has handled the request before the wrapper
  // decides what the device sees of it.
  device = await installTestDevice({ ...sample, account: own }, async (address, answer) => {
    const text = await answer()
    // Runs after the server has answered but before the device learns the answer, which is the
    // moment when an edit could get lost.
    if (address.includes('suifang')) await meanwhile?.()
    // The server keeps what it has received, and the device merely can't read the reply. A rule
    // with `drop` is used where the request must not arrive.
    if (lost.some((part) => address.includes(part))) return '<html>'
    return text
  })
  // Vitest calls the returned function after each test, so the silenced console doesn't outlast
  // it.
  return () => vi.restoreAllMocks()
})

/**
 * The account decides whose villages come, and the codes decide what is downloaded: 2 archives, 3
 * households, 4 follow-up visits, 5 contracts and 6 general visits.
 */
const sync = (account: string, ...dataType: string[]) =>
  synchronise({ ...readSyncForm(), account, password: sample.password, posturl: sample.url, dataType })

/**
 * Takes the row with the highest ID if a resident has several. Call it again after each step that
 * changes the row, because the returned object doesn't follow the database.
 */
const rowOf = async (table: string, certNumId: unknown) => {
  const [row] = await findModel(table, 'certNumId = ? ORDER BY id DESC', [certNumId])
  return row as StoredRecord & { id: number; data: string }
}

/**
 * Changes the JSON and marks the row as unsent, as an edit in the form would. Columns such as
 * `divisionId` keep their values, so a test that moves somebody must set them separately.
 */
const edit = async (table: string, { id, data }: { id: number; data: string }, changes: object) =>
  editRow(table, id, {
    uploadStatus: '未上传',
    lastTime: Date.now(),
    data: JSON.stringify({ ...parseRecord(data), ...changes }),
  })

type SentElsewhere = 'profile' | 'household' | 'hypertension' | 'general'

/** A colleague's tablet sends a record. */
async function sendElsewhere(record: StoredRecord, kind: SentElsewhere = 'profile') {
  const { password, url } = sample
  const pwd = getPasswordDigest({ account: colleague, password, passwordMd5: '' })
  // Each kind has its own address, and its own key under which the server expects the list.
  const [path, list] = {
    profile: ['checklst/uploadBaseInfo', 'basicInfoList'],
    household: ['contract/appUploadFamform', 'familyList'],
    hypertension: ['follow/appUploadHyptensFollowUp', 'followUpList'],
    general: ['follow/appUploadCommonFollowUp', 'dataList'],
  }[kind] as [string, string]
  // The records of the tests use the names of this application, so they are translated into the
  // server's names first.
  const body = JSON.stringify({
    account: colleague,
    pwd,
    deviceId: 'T2',
    [list]: [withServerKeys(kind, record)],
  })
  // Goes to the server directly and leaves the local database as it is. The device learns of the
  // change only by a later synchronisation or question.
  await fetch(`${url}/korvel-sys/upload/${path}`, { method: 'POST', body })
}

/**
 * Pass 0 for a resident of the first doctor and 1 for one of the colleague. It reads what the
 * server has now, so fetch the target grid before moving anybody.
 */
async function residentOf(village: number) {
  const archives = await sample.records<StoredRecord>('archive')
  return archives.find((archive) => villageOf(archive) === village && archive.residentName)!
}

it.each([
  ['nothing of it was edited here', {}, { company: '县第一小学' }],
  ['it was edited here, too', { contactName: '李梅' }, { company: '县第一小学', contactName: '李梅' }],
])('leaves a resident who has moved to a colleague there when %s', async (_what, changes, expected) => {
  const resident = await residentOf(0)
  const { divisionId } = await residentOf(1)
  await sync(own, '2')
  // The resident now belongs to a grid of the colleague, so the next download for the first doctor
  // no longer contains them.
  await sendElsewhere({ ...resident, divisionId, company: '县第一小学' })
  // The edit happens before the second synchronisation, so the row is already waiting when the
  // resident disappears from the download.
  if (Object.keys(changes).length) await edit('profile', await rowOf('profile', resident.certNumId), changes)
  await sync(own, '2')

  const row = await rowOf('profile', resident.certNumId)
  // The archive was uploaded before, but a synchronisation that doesn't return it puts it back
  // among the unsent ones.
  expect(row.uploadStatus).toBe('未上传')
  // Without an answer about the resident, the upload must stop, because it would move them back to
  // the former village.
  lost = ['suifang']
  expect((await uploadRecords('profile', [row])).message).toContain('请核对后再上传')
  lost = []
  await uploadRecords('profile', [row])
  // The grid and the company come from the colleague, and the contact that was edited here is
  // added to them.
  expect(await sample.records('archive', String(resident.certNumId))).toMatchObject([
    { divisionId, ...expected },
  ])
  // The local row takes over the new grid as well, otherwise the next upload would send the old
  // one again.
  expect(await rowOf('profile', resident.certNumId)).toMatchObject({ uploadStatus: '已上传', divisionId })
})

it.each([
  ['has got another ID number there', '110101196003153139'],
  ['is shown to that colleague alone', undefined],
])('sends nobody back from a colleague who %s, unless the doctor says so', async (_what, number) => {
  const resident = await residentOf(0)
  const { divisionId } = await residentOf(1)
  await sync(own, '2')
  // In the first case the server knows the resident by another number only. In the second the
  // number is the same, but the next rule makes the server deny knowing them.
  const certNumId = number ?? toText(resident.certNumId)
  await sendElsewhere({ ...resident, certNumId, divisionId, company: '县第一小学' })
  if (!number) await sample.disturb({ path: 'suifang', answer: 'reply', body: { code: 200, data: null } })
  await sync(own, '2')

  // A second row that the server does know. It makes the difference between a batch and a resident
  // whom the doctor has picked alone.
  const [other] = await findModel<{ id: number }>('profile', "uploadStatus = '已上传'")
  const questions = async (...others: { id: number }[]) => {
    device.feedback.questions.length = 0
    const row = await rowOf('profile', resident.certNumId)
    // Uploads twice, because the first attempt may only inform and a later one may ask. The
    // resident has to fail both times, while the rows beside them succeed.
    for (const _ of ['one evening', 'the next'])
      expect((await uploadRecords('profile', [row, ...others])).fail).toBe(1)
    return device.feedback.questions.length
  }
  // In a batch nobody has decided about this resident in particular, so the row fails without a
  // question.
  expect(await questions(other!)).toBe(0)
  // Picked alone, the resident is asked about on both evenings. No answer is queued here, and
  // nothing is sent.
  expect(await questions()).toBe(2)
  // Nobody has chosen what "一键上传" finds, also when it is one alone.
  const { search, uploadAll } = useUploadAll()
  await search()
  await uploadAll()
  // Still the two questions from before, so uploading everything has added none.
  expect(device.feedback.questions).toHaveLength(2)
  // After an edit by the doctor the question comes even in a batch, which makes two where there
  // were none above.
  await edit('profile', await rowOf('profile', resident.certNumId), { contactName: '李梅' })
  expect(await questions(other!)).toBe(2)
  // Whatever was tried, the server still has the colleague's grid and company, and no second
  // archive.
  expect(await sample.records('archive', certNumId)).toMatchObject([{ divisionId, company: '县第一小学' }])
})

it('fills what a new archive leaves empty with what the server has of the resident', async () => {
  const { certNumId, residentName, nation, phoneNum } = await residentOf(1)
  const archive = { certNumId, residentName, phoneNum: '1390000' }
  // The name and the number are stored both in the columns and in the JSON, which have to agree,
  // as they do after saving a form.
  const add = async (form: StoredRecord) => {
    const id = generateLocalRowId()
    const [name, number] = [form.residentName, form.certNumId].map(String)
    const columns = { residentName: name, certNumId: number, uploadStatus: '未上传', lastTime: 1 }
    await addModel('profile', { ...columns, id, data: JSON.stringify(form) })
    return { id }
  }
  // The number may be another resident's, by mistake.
  const mistaken = await add({ ...archive, residentName: '王不同' })
  // The first upload only reports the other name, and the second asks. Both leave the archive
  // unsent, so the message is the same.
  for (const _ of ['told', 'asked whether to send it all the same'])
    expect((await uploadRecords('profile', [mistaken])).message).toContain(`的档案是“${residentName}”`)
  expect(device.feedback.questions).toMatchObject([{ confirm: '仍要上传' }])
  // Neither the name nor the phone number has been replaced on the server.
  expect(await sample.records('archive', String(certNumId))).toMatchObject([{ residentName, phoneNum }])
  const row = await rowOf('profile', certNumId)
  // Corrects the name in the column and in the JSON. Now the name and the number both fit the
  // server's archive, so the two can be joined.
  await editRow('profile', row.id, { residentName: String(residentName), data: JSON.stringify(archive) })
  expect((await uploadRecords('profile', [row])).message).toContain('1位居民在服务器上已有档案')
  // What was filled in here wins, such as the phone number. The nation was empty here and stays as
  // the server had it.
  expect(await sample.records('archive', String(certNumId))).toMatchObject([{ ...archive, nation }])

  // Whoever knows that it is the name there that is wrong empties nothing.
  const other = await residentOf(0)
  const renamed = { certNumId: other.certNumId, residentName: '王不同' }
  const insisting = await add(renamed)
  // Queued in advance for the question of the second upload, as the first one asks nothing.
  device.feedback.answers.push(true)
  for (const _ of ['told', 'asked']) await uploadRecords('profile', [insisting])
  const [kept] = await sample.records('archive', String(other.certNumId))
  // The doctor's consent covers the name. The nation, which the new archive lacks, must survive
  // even so.
  expect(kept).toMatchObject({ ...renamed, nation: other.nation })
})

it.each([
  [
    'an empty one',
    { code: 200, data: [{ code: 200, body: { type: 1, basicInfoVO: { id: null, certNumId: null } } }] },
  ],
  ['null', { code: 200, data: null }],
  ['a refusal', { code: 500, msg: '查无此人' }],
])('takes nothing over from a server that answers with %s', async (_what, body) => {
  // These replies all mean that the server has no such resident, in contrast to the unusable ones
  // further below, after which nothing is sent without a decision.
  await sample.disturb({ path: 'suifang', answer: 'reply', body })
  const archive = { certNumId: '330106195203080016', residentName: '王秀英' }
  await addModel('profile', { ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) })
  const row = await rowOf('profile', archive.certNumId)
  // Sent at the first attempt and without a question, because there is nothing that it could
  // overwrite.
  expect((await uploadRecords('profile', [row])).message).toBe('成功：1条，失败：0条')
  const [kept] = await sample.records('archive', archive.certNumId)
  expect(kept).toMatchObject(archive)
  // An empty answer must not add keys to the archive that nobody has filled in.
  expect(kept).not.toHaveProperty('company')
})

it('names few of the many whom a question is about', async () => {
  await sample.disturb({ path: 'suifang', answer: 'drop' })
  // The index completes the ID number, so the six residents differ. The row IDs start at 1.
  const rows = ['甲', '乙', '丙', '丁', '戊', '己'].map((residentName, id) => {
    const archive = { residentName, certNumId: `33010619520308001${id}` }
    return { id: id + 1, ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) }
  })
  await addModel('profile', rows)
  for (const _ of ['told', 'asked']) await uploadRecords('profile', rows)
  // One question covers all six rows. It names the first five and gives the total, so the last
  // name doesn't appear.
  expect(device.feedback.questions).toMatchObject([
    { content: expect.stringContaining('甲、乙、丙、丁、戊 等 6 人：没有问到') },
  ])
})

it('leaves an archive deleted that the doctor deletes while the server is asked', async () => {
  const { certNumId, residentName } = await residentOf(1)
  const archive = { certNumId: toText(certNumId), residentName: toText(residentName) }
  await addModel('profile', { id: 1, ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) })
  // Deletes the row between the server's answer and the upload, when the upload has already read
  // it.
  meanwhile = () => editRow('profile', 1, { is_deleted: 1 })
  await uploadRecords('profile', [{ id: 1 }])
  // Storing what the server has answered must not bring the row back or add a second one.
  expect(await findModel('profile', 'true')).toMatchObject([{ id: 1, is_deleted: 1 }])
})

it.each<[string, Partial<FaultRule>]>([
  ['never gets through', { answer: 'drop' }],
  ['is answered by a busy server', { answer: 'status', status: 503 }],
  ['is answered with a page', { answer: 'rubbish' }],
  ['is one of too many', { answer: 'status', status: 429 }],
  ['is stopped before it reaches the server', { answer: 'status', status: 403 }],
  ['is answered with an object instead of a list', { answer: 'reply', body: { code: 200, data: {} } }],
  [
    'is answered with another resident’s archive',
    {
      answer: 'reply',
      body: { code: 200, data: [{ body: { type: 1, basicInfoVO: { certNumId: '330106197011231231' } } }] },
    },
  ],
])('lets a doctor decide about a new archive where the question %s', async (_what, rule) => {
  // The rule of each case overrides `drop`. It has no `times`, so the question fails at both
  // uploads.
  await sample.disturb({ path: 'suifang', answer: 'drop', ...rule })
  const archive = { certNumId: '330106195203080016', residentName: '王秀英' }
  await addModel('profile', { ...archive, uploadStatus: '未上传', data: JSON.stringify(archive) })
  const row = await rowOf('profile', archive.certNumId)
  // No answer is something else than the answer that nobody was found. The server may have an
  // archive that this one would overwrite, so the first attempt sends nothing.
  expect((await uploadRecords('profile', [row])).message).toContain('没有问到服务器')
  // With this consent the second attempt sends the archive although the server still hasn't told
  // anything.
  device.feedback.answers.push(true)
  expect((await uploadRecords('profile', [row])).message).toBe('成功：1条，失败：0条')
})

it.each<[UploadKindName, string, string, StoredRecord]>([
  ['general', 'commonFollowUp', '6', { followupDate: '2026-05-06', height: '171' }],
  ['contract', 'personSign', '5', { contractDocId: 'D1', signaTime: '2026-05-06' }],
])(
  'lets no synchronisation of other villages decide whether a record arrived: %s',
  async (name, table, code, form) => {
    const { certNumId, residentName, divisionId } = await residentOf(0)
    const record = { certNumId, residentName, divisionId, ...form }
    // Just one of the two dates exists in each case, and the other stays undefined. This decides
    // below which columns the row gets.
    const [day, signaTime] = [form.followupDate, form.signaTime].map(
      (value) => value && Date.parse(String(value)),
    )
    await addModel(table, {
      ...{ id: generateLocalRowId(), certNumId, residentName, divisionId, uploadStatus: '未上传' },
      ...(day ? { followupDate: day } : { signaTime, validTermYear: signaTime, contractDocId: 'D1' }),
      data: JSON.stringify(record),
    } as never)
    // Counted before the upload, because the resident may have records of this kind on the server
    // already.
    const before = (await sample.records(name as 'general', String(certNumId))).length
    // The record arrives, but its reply is lost. From here on the device can't know whether the
    // server has it.
    lost = ['/upload/']
    await uploadRecords(name, [await rowOf(table, certNumId)])
    lost = []
    // Brings only the colleague's villages, and the record belongs to the other half. That it is
    // missing from this download therefore proves nothing.
    await sync(colleague, code)
    // Logs the first doctor in again, as the synchronisation before ran under the colleague's
    // account.
    setCachedConfig('loginInfo', {
      account: own,
      passwordMd5: getPasswordDigest({ ...sample, account: own, passwordMd5: '' }),
    })
    // Sending it again could create a duplicate, so the upload asks for a synchronisation first.
    expect((await uploadRecords(name, [await rowOf(table, certNumId)])).message).toContain('请先同步数据')
    // The doctor decides, and thinks better of it.
    expect((await uploadRecords(name, [await rowOf(table, certNumId)])).message).toContain('请先同步数据')
    // The second attempt has offered to send it all the same. Without a consenting answer the
    // record stayed here.
    expect(device.feedback.questions.at(-1)).toMatchObject({ confirm: '仍要上传' })

    // Of some visits the server leaves out the grid, which only the archive knows then.
    await sync(own, '2', code)
    // This download covers the village and contains the record, so the row counts as uploaded and
    // its doubt is cleared.
    expect(await rowOf(table, certNumId)).toMatchObject({ reason: '', uploadStatus: '已上传' })
    // Exactly one more than before shows that the lost reply has led to no second copy.
    expect(await sample.records(name as 'general', String(certNumId))).toHaveLength(before + 1)
  },
)

it('sends a visit that never arrived after a synchronisation, though another doctor of the village was the last', async () => {
  const { certNumId, residentName, divisionId } = await residentOf(0)
  await sync(own, '2', '6')
  // Another account was the last to synchronise, before the visit exists. This must not devalue
  // the first doctor's own download below.
  await sync('demo', '2', '6')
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
  // Drops one request only, so the visit doesn't reach the server and the later upload gets
  // through.
  await sample.disturb({ path: 'upload/', answer: 'drop', times: 1 })
  await uploadRecords('general', [{ id: 1 }])
  // This download covers the village of the visit and doesn't contain it, which proves that it
  // never arrived.
  await sync(own, '6')
  // Sent without a question, since a duplicate is ruled out.
  expect((await uploadRecords('general', [{ id: 1 }])).message).toBe('成功：1条，失败：0条')
})

it.each([
  ['the former village', 'isn’t sent yet', own],
  ['the new one', 'isn’t sent yet', colleague],
  ['the former village', 'was sent', own],
])(
  'asks for a visit that was never answered when only %s came since its resident’s move, which %s',
  async (_what, move, account) => {
    // Read before the new visit is uploaded, so the reply that is built from this list below can't
    // contain it.
    const visits = await sample.records<StoredRecord>('hypertension')
    const { certNumId, residentName } = visits.find((one) => villageOf(one) === 0)!
    const divisionId = toText((await residentOf(1)).divisionId)
    await sync(colleague, '2')
    await sync(own, '2', '4')
    const archive = await rowOf('profile', certNumId)
    // The move has to be entered twice, because `edit` changes the JSON and leaves the column of
    // the row alone.
    await edit('profile', archive, { divisionId })
    await editRow('profile', archive.id, { divisionId })
    // In the other cases the server still has the resident in the former village, while the
    // archive here names the new one.
    if (move === 'was sent') await uploadRecords('profile', [archive])
    const visit = { certNumId, residentName, divisionId, followupDate: '2099-05-06', sltIntake: '2' }
    await addModel('followUp', {
      ...{ id: 1, certNumId: toText(certNumId), residentName: toText(residentName), divisionId, type: 1 },
      ...{
        followupDate: Date.parse(visit.followupDate),
        uploadStatus: '未上传',
        data: JSON.stringify(visit),
      },
    })
    // The visit arrives without a readable reply. Whether it did is the question that the
    // following download can't settle.
    lost = ['/upload/']
    await uploadRecords('hypertension', [{ id: 1 }])
    lost = []

    // Some servers leave out where a visit belongs, and the archive here stands in.
    const hyptensFollowUp = visits
      .filter((one) => villageOf(one) === DOCTORS.indexOf(account))
      .map((one) => ({ ...withServerKeys('hypertension', one), divisionId: '' }))
    const body = { code: 200, data: { hyptensFollowUp, diabatesFollowUp: [], pages: 1 } }
    await sample.disturb({ path: 'followUpData', answer: 'reply', body })
    await sync(account, '4')
    // If the device took the missing visit for one that never arrived, it would send it a second
    // time here.
    await uploadRecords('hypertension', [{ id: 1 }])
    const now = await sample.records<StoredRecord>('hypertension', toText(certNumId))
    // One visit of this date must exist: none would mean a loss, two a duplicate.
    expect(now.filter(({ followupDate }) => followupDate === visit.followupDate)).toHaveLength(1)
  },
)

it.each([
  ['hypertension', 'followUp', '4', 'sltIntake'],
  ['general', 'commonFollowUp', '6', 'height'],
] as const)(
  'leaves the visits of a resident who has moved to a colleague there: %s',
  async (name, table, code, field) => {
    const visits = (await sample.records<StoredRecord>(name)).filter((one) => villageOf(one) === 0)
    const { certNumId } = visits[0]!
    // All visits of the resident are moved, because leaving one behind would keep the resident in
    // the download of the first doctor.
    const theirs = visits.filter((one) => one.certNumId === certNumId)
    const [archive] = await sample.records<StoredRecord>('archive', String(certNumId))
    const { divisionId } = await residentOf(1)
    await sync(own, '2', code)
    await sendElsewhere({ ...archive, divisionId })
    // The value 9 marks the colleague's version, so that the last check can tell it from the older
    // one on this device.
    for (const visit of theirs) await sendElsewhere({ ...visit, divisionId, [field]: '9' }, name)
    // Downloads the visits but not the archives, so the archive here still names the former
    // village.
    await sync(own, code)

    const ofResident = () => findModel<{ id: number }>(table, 'certNumId = ?', [certNumId])
    // All of the visits are missing from the download, and so all of them are unsent again.
    expect(await ofResident()).toMatchObject(theirs.map(() => ({ uploadStatus: '未上传' })))
    // The server doesn't always say where somebody lives, and then the doctor decides.
    const basicInfoVO = { ...archive, divisionId: '' }
    const body = { code: 200, data: [{ code: 200, body: { type: 1, basicInfoVO } }] }
    // Answers a single question with an archive that names no grid. The uploads after it get the
    // real answer.
    if (name === 'general') await sample.disturb({ path: 'suifang', answer: 'reply', body, times: 1 })
    if (name === 'general') expect((await uploadRecords(name, await ofResident())).fail).toBe(theirs.length)
    // One alone is no more wanted there than all of them.
    expect((await uploadRecords(name, [(await ofResident())[1]!])).fail).toBe(0)
    expect((await uploadRecords(name, await ofResident())).fail).toBe(0)
    expect(await ofResident()).toMatchObject(theirs.map(() => ({ uploadStatus: '已上传', divisionId })))
    const now = await sample.records<StoredRecord>(name, String(certNumId))
    // The grid and the value are still the colleague's. The older values of this device have
    // overwritten neither.
    expect(now).toMatchObject(theirs.map(() => ({ divisionId, [field]: '9' })))
  },
)

it('leaves what a colleague has corrected in a village that was handed over, and asks for nothing else', async () => {
  const resident = await residentOf(0)
  // Edits the contact, uploads, and returns how often the server was asked about a resident. The
  // list of requests is emptied first, so earlier ones don't count.
  const upload = async (contactName: string) => {
    device.requests.length = 0
    await edit('profile', await rowOf('profile', resident.certNumId), { contactName })
    await uploadRecords('profile', [await rowOf('profile', resident.certNumId)])
    return device.requests.filter(({ url }) => url.includes('suifang')).length
  }
  await sync(own, '2')
  await sync(colleague, '2')
  // The colleague's download doesn't cover this village, so it gives no reason to doubt the
  // archive, and the upload asks nothing.
  expect(await upload('李强')).toBe(0)

  await sendElsewhere({ ...resident, company: '县第一小学' })
  // Of a doctor's only village nothing comes any more.
  await sample.disturb({ path: 'baseInfoData', answer: 'reply', body: { code: 200, data: [] } })
  // The download succeeds but is empty. For the device this is the only sign that the village may
  // belong to somebody else now.
  await sync(own, '2')
  // One question is enough to learn of the colleague's change.
  expect(await upload('李梅')).toBe(1)
  const now = await sample.records('archive', toText(resident.certNumId))
  // The company is the colleague's and the contact is the one entered here, so neither doctor
  // loses anything.
  expect(now).toMatchObject([{ company: '县第一小学', contactName: '李梅' }])
})

it('asks before an earlier visit goes over a colleague’s correction in a village that was handed over', async () => {
  const visits = (await sample.records<StoredRecord>('general')).filter((one) => villageOf(one) === 0)
  const [visit] = visits
  // Finds the visit by the server's ID, because the row may change its other values during the
  // test.
  const find = async () => {
    const [row] = await findModel('commonFollowUp', 'itemId = ?', [toText(visit!.id)])
    return row as StoredRecord & { id: number; data: string }
  }
  // Sets the clock back by one day, so that the first synchronisation is older than the one below.
  vi.setSystemTime(Date.now() - 86_400_000)
  await sync(own, '2', '6')
  vi.useRealTimers()
  await sendElsewhere({ ...visit, height: '171' }, 'general')
  // Of the village that was kept there may be later ones only.
  const kept = visits.find((one) => one.divisionId !== visit!.divisionId)!
  const records = [withServerKeys('general', { ...kept, followupDate: '2099-05-06' })]
  const body = { code: 200, data: { records, pages: 1 } }
  await sample.disturb({ path: 'commonFollowUpData', answer: 'reply', body })
  // Contains nothing of the visit's own village. The device can't tell yet whether the village was
  // handed over or simply has no newer visits.
  await sync(own, '6')
  await edit('commonFollowUp', await find(), { mentalState: '2' })
  // The edit must wait, as it would replace the height that the colleague has corrected in the
  // meantime.
  expect(await uploadRecords('general', [await find()])).toMatchObject({ fail: 1 })
  expect(device.feedback.questions.at(-1)).toMatchObject({
    confirm: '仍要上传',
    content: expect.stringContaining('请先同步个人档案'),
  })
  const now = await sample.records<StoredRecord>('general', toText(visit!.certNumId))
  // The colleague's height is still there, so nothing was sent before the doctor decided.
  expect(now.find(({ id }) => id === visit!.id)).toMatchObject({ height: '171' })
  // It is only quiet there, as the archives tell.
  await sync(own, '2')
  // The archives still show the village as the doctor's own, which settles the doubt, and the
  // upload succeeds.
  expect(await uploadRecords('general', [await find()])).toMatchObject({ fail: 0 })
})

it('sends a visit that the server has lost, though its resident has moved to a colleague', async () => {
  const resident = await residentOf(0)
  const { certNumId, residentName, divisionId } = resident
  // The ID looks like one that the server has given, but the server has no such visit. This is how
  // a lost record appears to the device.
  const visit = { certNumId, residentName, divisionId, id: '1734567890123456789', followupDate: '2099-05-06' }
  await addModel('followUp', {
    ...{ id: 1, certNumId: String(certNumId), residentName: String(residentName), type: 1 },
    ...{ itemId: visit.id as never, followupDate: Date.parse(visit.followupDate), uploadStatus: '已上传' },
    ...{ divisionId: String(divisionId), data: JSON.stringify(visit) },
  })
  // Only the archive moves. The visit isn't sent along, because the server doesn't have it.
  await sendElsewhere({ ...resident, divisionId: (await residentOf(1)).divisionId })
  await sync(own, '4')
  // A second visit of the same type, still uploaded, so that the lost one is sent as part of a
  // batch.
  const [other] = await findModel<{ id: number }>('followUp', "type = 1 AND uploadStatus = '已上传'")
  await uploadRecords('hypertension', [{ id: 1 }, other!])
  const now = await sample.records<StoredRecord>('hypertension', String(certNumId))
  // That the resident lives elsewhere now must not be mistaken for the colleague having the visit.
  expect(now.map(({ followupDate }) => followupDate)).toContain(visit.followupDate)
})

it('sends no earlier visit over a colleague’s correction because the ID number was corrected', async () => {
  const visits = await sample.records<StoredRecord>('hypertension')
  // Needs a resident with several visits, because the latest and the earlier ones are treated
  // differently. All must lie in the first doctor's villages, so that a download returns them.
  const { certNumId, residentName } = visits.find(({ certNumId }) => {
    const own = visits.filter((one) => one.certNumId === certNumId)
    return own.length > 1 && own.every((one) => villageOf(one) === 0)
  })!
  await sync(own, '2', '4')
  const ofResident = () => findModel<{ id: number }>('followUp', 'residentName = ?', [residentName])
  const theirs = visits.filter((one) => one.certNumId === certNumId)
  // Corrects each visit on the server after the download, so the rows here hold outdated values.
  for (const visit of theirs) await sendElsewhere({ ...visit, sltIntake: '9' }, 'hypertension')

  const to = '110101196003153139'
  const archive = await rowOf('profile', certNumId)
  await editRow('profile', archive.id, { certNumId: to })
  // The change of the records and their marks belong to one transaction, so no upload can meet
  // records that have the new number but aren't marked yet.
  await runInTransaction(async (tx) => {
    await correctResidentInRecords(tx, archive, { ...archive, certNumId: to })
    await markRecordsAsRenumbered(tx, to)
  })
  // The server shows the latest one, which is joined and sent.
  const told = await uploadRecords('hypertension', await ofResident())
  // With three visits this would be one success and two failures. The earlier ones can't be
  // compared with the server's version yet, so they wait.
  expect(told).toMatchObject({ success: 1, fail: theirs.length - 1 })
  await sync(own, '4')
  // After the synchronisation has brought the current versions, the remaining visits go out as
  // well.
  expect((await uploadRecords('hypertension', await ofResident())).success).toBe(theirs.length - 1)
  const now = await sample.records<StoredRecord>('hypertension', to)
  // The visits are found under the new number, and each still has the colleague's value.
  expect(now.map(({ sltIntake }) => sltIntake)).toEqual(theirs.map(() => '9'))
})

it('has nothing to send once a mistyped ID number is put right', async () => {
  const [{ certNumId }] = (await sample.records<StoredRecord>('contract')).filter(
    (one) => !villageOf(one),
  ) as [StoredRecord]
  await sync(own, '2', '3', '4', '5')
  const tables = ['familyFile', 'followUp', 'personSign'] as const
  // Counts the unsent rows for each table separately, so that the checks below show which kind is
  // affected.
  const unsent = () =>
    Promise.all(
      tables.map(
        async (table) => (await findModel(table, buildUnsentCondition(businessTables[table]))).length,
      ),
    )
  const renumber = async (from: unknown, to: string) => {
    // Looks for the archive by its present number, so the second call has to pass the number that
    // the first one has set.
    const archive = await rowOf('profile', from)
    await editRow('profile', archive.id, { certNumId: to })
    await runInTransaction(async (tx) => {
      await correctResidentInRecords(tx, archive, { ...archive, certNumId: to })
      await markRecordsAsRenumbered(tx, to)
    })
  }
  await renumber(certNumId, '110101196003153139')
  // Each of the three tables has at least one row to send, otherwise the check after the second
  // change would prove nothing.
  expect(await unsent()).not.toContain(0)
  await renumber('110101196003153139', toText(certNumId))
  // With the former number back, the records equal what the server has. They must not stay queued
  // just because they were changed twice.
  expect(await unsent()).toEqual([0, 0, 0])
})

it('finds the server’s archive also by a number with a small letter', async () => {
  const archives = await sample.records<StoredRecord>('archive')
  // Only a number that ends with a letter can differ in its case.
  const { certNumId, nation } = archives.find((one) => toText(one.certNumId).endsWith('X'))!
  const number = toText(certNumId).toLowerCase()
  // The archive holds nothing but the company, so the nation below can only come from the server.
  await addModel('profile', { id: 1, certNumId: number, uploadStatus: '未上传', data: '{"company":"学校"}' })
  await uploadRecords('profile', [{ id: 1 }])
  // Searching for the number with the capital letter finds one archive with both values, so the
  // small letter has created no second resident.
  expect(await sample.records('archive', toText(certNumId))).toMatchObject([{ nation, company: '学校' }])
})

it('brings a household the number that its head lacks since a colleague took them out of another one', async () => {
  const families = await sample.records<StoredRecord>('family')
  // Takes a household of at least two, so that one member can leave it and somebody remains.
  const family = families.find((one) => villageOf(one) === 0 && toRecords(one.familyMemberList).length > 1)!
  const [father, son] = toRecords(family.familyMemberList)
  const left = { ...family, familyMemberList: [father] }
  await sync(own, '2', '3')
  const [former] = await findModel<{ id: number }>('familyFile', 'houseNum = ?', [family.houseNum])
  // The son leaves the household on this device only. The server still lists him there, as does
  // the copy of its data in `serverData`.
  await editRow('familyFile', former!.id, { data: JSON.stringify(left) })
  const head = {
    headResidentName: toText(son!.residentName),
    headCertNum: toText(son!.certNumId),
    houseNum: '',
  }
  const data = JSON.stringify({ ...head, familyMemberList: [son] })
  // Of somebody who has headed one before, the archive's former values are kept.
  await addModel('familyFile', { id: 1, ...head, uploadStatus: '未上传', data, serverData: data })
  // Being marked as the head is what makes the archive a candidate for the requeueing.
  await edit('profile', await rowOf('profile', son!.certNumId), { householderRel: 'y' })
  await uploadRecords('profile', [await rowOf('profile', son!.certNumId)])
  // As long as the server has them in the other one, it gives no number.
  await sync(own, '2', '3')
  // The server's copy of the former household still names him, so the query passes him over.
  // Queuing him now would send the archive in vain after each synchronisation.
  expect(await rowOf('profile', son!.certNumId)).toMatchObject({ uploadStatus: '已上传' })
  // Now the former household loses him on the server, too, which is what the new number was
  // waiting for.
  await sendElsewhere(left, 'household')

  // Needs both codes, because heads are requeued only after a download of archives and households.
  await sync(own, '2', '3')
  const archive = await rowOf('profile', son!.certNumId)
  const [theirs] = await sample.records<StoredRecord>('archive', toText(son!.certNumId))
  // A colleague changes the archive after the download, so the copy that is queued here is already
  // outdated.
  await sendElsewhere({ ...theirs, company: '县第一小学' })
  // Queued again with a reason, though nobody has edited it here.
  expect(archive).toMatchObject({ uploadStatus: '未上传', reason: expect.stringContaining('没有编号') })
  // The reason demands a question to the server first. As long as it isn't answered, the archive
  // stays here.
  lost = ['suifang']
  expect((await uploadRecords('profile', [archive])).message).toContain('没有编号')
  lost = []
  await uploadRecords('profile', [archive])
  // Receiving the head's archive has made the server assign the number, and the upload has stored
  // it in the household.
  expect((await findModel('familyFile', 'id = 1'))[0]!.houseNum).not.toBe('')
  const now = await sample.records('archive', toText(son!.certNumId))
  // The colleague's company has survived, although the archive was sent from an outdated copy.
  expect(now).toMatchObject([{ company: '县第一小学' }])
})

it('leaves the numbers of households that the server knows to the server', async () => {
  await sync(own, '2', '3')
  // Empties the numbers but leaves the server's IDs. The query requires that both are missing, so
  // none of these households qualifies.
  await runInTransaction((tx) => tx.execSql("UPDATE familyFile SET houseNum = ''"))
  expect(await requeueHeadsWithoutHouseNumber()).toEqual([])
})

it('keeps an edit of an archive whose household is just being found without a number', async () => {
  const person = { certNumId: '439921196403194804', residentName: '王秀英' }
  const data = JSON.stringify({ ...person, householderRel: 'y' })
  await addModel('profile', { id: 1, ...person, uploadStatus: '已上传', data })
  // Has neither a number nor an ID of the server, and its one member is the head, so the query
  // selects the archive.
  const household = JSON.stringify({ familyMemberList: [person] })
  await addModel('familyFile', { id: 1, uploadStatus: '未上传', data: household })
  // Both start together, so the edit can fall between the query and the update. The update
  // therefore checks the status once more and skips a row that is no longer uploaded.
  await Promise.all([
    requeueHeadsWithoutHouseNumber(),
    edit('profile', { id: 1, data }, { company: '县第一小学' }),
  ])
  // The values from before the edit must remain in `serverData`. An update that ignored the status
  // would copy the edited data there, and the edit could no longer be told from the server's
  // version.
  expect(await rowOf('profile', person.certNumId)).toMatchObject({ serverData: data })
})
