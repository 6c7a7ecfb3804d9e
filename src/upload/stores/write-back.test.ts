import { beforeEach, expect, it } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, editRow, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { buildUnsentCondition } from '@/database/unsent'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { StoredRecord } from '@/records/stored'
import { pairUploadResults } from '../answers/pairing'
import type { UploadResultItem } from '../answers/results'
import { loadUploadKind, type UploadKindName } from '../kinds'
import type { SentRecord, UploadKind } from '../types'
import { getRecordStore } from './store'

const certNumId = '330106195203080016'
const drugs = [{ drugName: '二甲双胍' }]
const signed = { modStat: '2', signaTime: '2026-05-01 00:00:00' }

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

async function store(table: string, id: number, form: StoredRecord, columns: object = {}) {
  const data = JSON.stringify(form)
  await addModel(table, { id, data, ...columns })
  return { id, row: { id, data }, form, isNew: true, serverIds: [], key: String(id) }
}

const byKey = () => '1'

async function writeBack(
  name: UploadKindName,
  results: readonly UploadResultItem[],
  sent: readonly SentRecord[],
  keyOf?: UploadKind['keyOf'],
) {
  const kind = await loadUploadKind(name)
  const { pairs } = pairUploadResults(results, sent, keyOf ?? kind.keyOf)
  await getRecordStore(name).write(kind, pairs)
  await kind.finish?.(pairs, {})
}

const answer = { id: '1672793146020962305', inputter: '周明慧', inputterId: 'D0001' }

it.each<[UploadKindName, string, StoredRecord, StoredRecord, StoredRecord]>([
  ['profile', 'profile', { infoNum: 'N1' }, { infoNum: '', versionNo: 2 }, { infoNum: 'N1', versionNo: 2 }],
  [
    'diabetes',
    'followUp',
    { diabatesFollowUpCurdrugstatList: drugs },
    { diabatesFollowUpCurdrugstatList: [] },
    { diabatesFollowUpCurdrugstatList: drugs },
  ],
  [
    'general',
    'commonFollowUp',
    { followupType: '' },
    { followupType: '常规随访', examNum: 'S1' },
    { followupType: '常规随访' },
  ],
  [
    'copd',
    'followUp',
    { copdFollowUpCurdrugstatList: drugs },
    { examNum: 'S1' },
    { copdFollowUpCurdrugstatList: drugs, examNum: 'S1' },
  ],
  [
    'hypertension',
    'followUp',
    { hyptensFollowUpCurdrugstatList: drugs },
    { hyptensFollowUpCurdrugstatList: {}, examNum: 'S1' },
    { hyptensFollowUpCurdrugstatList: drugs, examNum: 'S1' },
  ],
  [
    'household',
    'familyFile',
    { familyMemberList: [{ certNumId }], contractFormList: [signed, { no: '1' }], remark: '独居' },
    { familyMemberList: null, contractFormList: [{ no: '1', id: '5' }], remark: null, houseNum: 'H1' },
    {
      familyMemberList: [{ certNumId }],
      contractFormList: [signed, { no: '1', id: '5' }],
      remark: '独居',
      houseNum: 'H1',
    },
  ],
  [
    'copdActive',
    'followUp',
    { copdDrugList: drugs },
    { copdDrugList: [], versionNo: 2 },
    { copdDrugList: drugs },
  ],
])('takes over what the server gives a record: %s', async (name, table, form, given, expected) => {
  const sent = await store(table, 1, form)
  await writeBack(name, [{ data: { ...answer, ...given } }], [sent], byKey)
  const [row] = await sqlModel(`SELECT * FROM ${table}`)
  expect(row).toMatchObject({ itemId: answer.id, uploadStatus: '已上传', reason: '' })
  expect(JSON.parse(String(row!.data))).toEqual({ ...answer, ...expected })
})

it('keeps a known identifier when a refusal brings none', async () => {
  const sent = await store('followUp', 1, { id: '5', inputter: '李国栋' }, { itemId: 5 })
  await writeBack('hypertension', [{ code: '1', failMsg: '居民已迁出', data: { id: '' } }], [sent], byKey)
  expect(await sqlModel('SELECT itemId, uploadStatus, reason, data FROM followUp')).toEqual([
    { itemId: 5, uploadStatus: '上传失败', reason: '居民已迁出', data: sent.row.data },
  ])
})

it('still has to send that a contract was taken out while it was under way', async () => {
  const before = { headCertNum: certNumId, contractFormList: [] }
  const sent = await store(
    'familyFile',
    1,
    { ...before, contractFormList: [signed] },
    { uploadStatus: '已上传' },
  )
  await editRow('familyFile', 1, { data: JSON.stringify(before), serverData: JSON.stringify(before) })
  await writeBack('household', [{ data: { ...answer, contractFormList: [signed] } }], [sent], byKey)
  expect(
    await sqlModel(`SELECT ${buildUnsentCondition(businessTables.familyFile)} AS waits FROM familyFile`),
  ).toEqual([{ waits: 1 }])
})

const family = {
  ...{ id: 'F1', houseNum: 'H1', headCertNum: certNumId, headResidentName: '王秀英', familyPhone: '137' },
  familyMemberList: [{ certNumId }, { certNumId: 'MEMBER' }],
  contractFormList: [{ no: 'C1' }],
}
const opened = (head: string, phone: string) => ({
  ...{ headCertNum: head, houseNum: '', uploadStatus: '未上传' },
  data: JSON.stringify({ headCertNum: head, familyPhone: phone, familyMemberList: [{ certNumId: head }] }),
})
const whole = { houseNum: 'H1', headCertNum: certNumId, members: 2, contracts: 1 }

it.each([
  ['adds it once', [], [{ ...whole, phone: '137' }]],
  [
    'completes the one that was opened here for its head',
    [opened(certNumId, '139')],
    [{ ...whole, phone: '139' }],
  ],
  [
    'leaves that of a grown child without a number',
    [opened('MEMBER', '139')],
    [
      { houseNum: '', headCertNum: 'MEMBER', members: 1, contracts: null, phone: '139' },
      { ...whole, phone: '137' },
    ],
  ],
  [
    'leaves one with another number alone',
    [{ ...opened(certNumId, '139'), houseNum: 'H0' }],
    [{ houseNum: 'H0', headCertNum: certNumId, members: 1, contracts: null, phone: '139' }],
  ],
])('with the household of two archives, %s', async (_what, known, expected) => {
  for (const row of known) await addModel('familyFile', row)
  const sent = [
    await store('profile', 1, { certNumId: 'MEMBER' }, { certNumId: 'MEMBER' }),
    await store('profile', 2, { certNumId }, { certNumId }),
  ].map((record) => ({ ...record, key: `cert:${record.form.certNumId}` }))
  const results = sent.map(({ form }) => ({ data: { certNumId: form.certNumId, family } }))
  await writeBack('profile', results, sent)
  const found = await sqlModel(
    `SELECT houseNum, headCertNum, data ->> 'familyPhone' AS phone,
       json_array_length(data, '$.familyMemberList') AS members,
       json_array_length(data, '$.contractFormList') AS contracts
     FROM familyFile ORDER BY houseNum`,
  )
  expect(found).toEqual(expected)
})

it.each([
  ['follows a number that was corrected elsewhere', certNumId, '330106197011230030'],
  ['keeps a number that was corrected here', '330106195203080029', certNumId],
])('an archive whose place on the server another one took %s', async (_what, known, expected) => {
  const { id } = answer
  const form = { certNumId, residentName: '王秀英', phoneNum: '1' }
  const serverData = JSON.stringify({ ...form, id, certNumId: known })
  await store('profile', 2, { ...form, id }, { certNumId, itemId: id, serverData })
  const sent = await store('profile', 1, { ...form, certNumId: '330106197011230030' })
  await writeBack('profile', [{ code: '0', data: answer }], [sent], byKey)
  expect(await sqlModel('SELECT certNumId, itemId FROM profile WHERE id = 2')).toEqual([
    { certNumId: expected, itemId: null },
  ])
})

it('takes accepted special archives out of their list, unless they were changed meanwhile', async () => {
  const archives = ['A', 'B', 'C'].map((certNumId) => ({ certNumId, uploadStatus: '2' }))
  const [accepted, changed, refused] = archives
  // Earlier versions could keep an older one of the same resident.
  const older = { ...accepted, rate: '70' }
  const stored = [accepted, { ...changed, rate: '82' }, refused, older]
  platform.storage.set('gxyMindList', JSON.stringify(stored))
  const results = [
    { code: '1', failMsg: '居民已迁出', data: { certNumId: 'C' } },
    { data: { certNumId: 'B' } },
    { data: { certNumId: 'A' } },
  ]
  const sent = archives.map((form) => ({
    id: form.certNumId,
    row: { ...form, id: form.certNumId },
    form,
    isNew: true,
    serverIds: [],
    key: `cert:${form.certNumId}`,
  }))
  await writeBack('hypertensionArchive', results, sent)
  expect(JSON.parse(String(platform.storage.get('gxyMindList')))).toEqual([
    { ...changed, rate: '82' },
    { ...refused, reason: '居民已迁出', uploadStatusTxt: '未上传' },
  ])
})
