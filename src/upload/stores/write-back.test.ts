/*
 * Runs server results through pairing, the store's `write` and the kind's `finish`, and checks
 * what the database or the device storage holds afterwards. A case saves its rows, keeps the
 * records as they were sent, and passes both these and the results to `storeResults`. Changing a
 * row between the two steps plays an edit made during the upload. The kinds are the real ones, so
 * the expected values also depend on what each kind takes over.
 */
import { beforeEach, expect, it } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, editRow, sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { buildUnsentCondition } from '@/database/unsent'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { StoredRecord } from '@/records/stored-record'
import { loadUploadKind, type UploadKindName } from '../kinds'
import { pairUploadResults } from '../results/pairing'
import type { UploadResultItem } from '../results/results'
import type { SentRecord, UploadKind } from '../types'
import { getRecordStore } from './store'

const certNumId = '330106195203080016'
const drugs = [{ drugName: '二甲双胍' }]
const signedContract = { modStat: '2', signaTime: '2026-05-01 00:00:00' }

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

/**
 * Inserts the row and returns it as an upload would have sent it. Both hold the same `data`
 * string, because the store compares these strings to find out whether a row was edited since.
 * Fields such as `certNumId` reach the table's columns only through `columns`.
 */
async function saveSentRecord(table: string, id: number, form: StoredRecord, columns: object = {}) {
  const data = JSON.stringify(form)
  await addModel(table, { id, data, ...columns })
  return { id, row: { id, data }, form, isNew: true, serverIds: [], key: String(id) }
}

/**
 * `saveSentRecord` makes the key from the row's id, so this assigns a result to row 1 even if it
 * says nothing about a resident.
 */
const getKeyOfFirstRow = () => '1'

async function storeResults(
  name: UploadKindName,
  results: readonly UploadResultItem[],
  sent: readonly SentRecord[],
  keyOf?: UploadKind['keyOf'],
) {
  // Without `keyOf` the kind's own one is used, and then `sent` must have keys of the same form.
  // `finish` gets the pairs once the rows are written.
  const kind = await loadUploadKind(name)
  const { pairs } = pairUploadResults(results, sent, keyOf ?? kind.keyOf)
  await getRecordStore(name).write(kind, pairs)
  await kind.finish?.(pairs, {})
}

/**
 * The identifier has 19 digits, more than a JavaScript number can hold exactly, so it has to
 * remain a string all the way into `itemId`.
 */
const serverValues = { id: '1672793146020962305', inputter: '周明慧', inputterId: 'D0001' }

// The columns are the kind, its table, the form that was sent, what the server adds to
// `serverValues`, and what the form should then contain besides them. In the household case,
// contract `1` gains the id `5`, while the signed contract that the server left out stays. Kinds
// differ in what they take over: `copd` gets `examNum`, but `general` doesn't.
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
    { familyMemberList: [{ certNumId }], contractFormList: [signedContract, { no: '1' }], remark: '独居' },
    { familyMemberList: null, contractFormList: [{ no: '1', id: '5' }], remark: null, houseNum: 'H1' },
    {
      familyMemberList: [{ certNumId }],
      contractFormList: [signedContract, { no: '1', id: '5' }],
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
])(
  'stores the server’s values, but never an empty one in place of a value: %s',
  async (name, table, form, changedValues, expected) => {
    const sent = await saveSentRecord(table, 1, form)
    await storeResults(name, [{ data: { ...serverValues, ...changedValues } }], [sent], getKeyOfFirstRow)
    const [row] = await sqlModel(`SELECT * FROM ${table}`)
    expect(row).toMatchObject({ itemId: serverValues.id, uploadStatus: '已上传', reason: '' })
    // `toEqual` also fails on a surplus key, which is how the values that a kind must not take
    // over are checked.
    expect(JSON.parse(String(row!.data))).toEqual({ ...serverValues, ...expected })
  },
)

// A blank value in the answer leaves the known column as it is, so `itemId` remains 5 and the row
// can still be recognised as the server's record.
it('keeps the server’s identifier when a refusal contains none', async () => {
  const sent = await saveSentRecord('followUp', 1, { id: '5', inputter: '李国栋' }, { itemId: 5 })
  await storeResults(
    'hypertension',
    [{ code: '1', failMsg: '居民已迁出', data: { id: '' } }],
    [sent],
    getKeyOfFirstRow,
  )
  // `data` is compared as a string, so even another order of its keys would fail.
  expect(await sqlModel('SELECT itemId, uploadStatus, reason, data FROM followUp')).toEqual([
    { itemId: 5, uploadStatus: '上传失败', reason: '居民已迁出', data: sent.row.data },
  ])
})

it('keeps a household unsent when a contract is removed during its upload', async () => {
  const formWithoutContract = { headCertNum: certNumId, contractFormList: [] }
  const sent = await saveSentRecord(
    'familyFile',
    1,
    { ...formWithoutContract, contractFormList: [signedContract] },
    { uploadStatus: '已上传' },
  )
  // `sent` still contains the contract, so the row now counts as edited since it was sent. `data`
  // and `serverData` are equal at this point: a difference between them can only come from storing
  // the answer.
  await editRow('familyFile', 1, {
    data: JSON.stringify(formWithoutContract),
    serverData: JSON.stringify(formWithoutContract),
  })
  await storeResults(
    'household',
    [{ data: { ...serverValues, contractFormList: [signedContract] } }],
    [sent],
    getKeyOfFirstRow,
  )
  // The row had the status 已上传 all along, and an answer doesn't change the status of an edited
  // row. It still has to be selected for the next upload.
  expect(
    await sqlModel(`SELECT ${buildUnsentCondition(businessTables.familyFile)} AS waits FROM familyFile`),
  ).toEqual([{ waits: 1 }])
})

/**
 * The household that the server sends along with an archive. Its two members and one contract are
 * the counts in `completeHousehold`.
 */
const family = {
  ...{ id: 'F1', houseNum: 'H1', headCertNum: certNumId, headResidentName: '王秀英', familyPhone: '137' },
  familyMemberList: [{ certNumId }, { certNumId: 'MEMBER' }],
  contractFormList: [{ no: 'C1' }],
}
/**
 * A household as created on this device: no number yet, one member and no list of contracts. Its
 * phone differs from the server's 137, so the result shows whose value was kept.
 */
const createHouseholdRow = (head: string, phone: string) => ({
  ...{ headCertNum: head, houseNum: '', uploadStatus: '未上传' },
  data: JSON.stringify({ headCertNum: head, familyPhone: phone, familyMemberList: [{ certNumId: head }] }),
})
const completeHousehold = { houseNum: 'H1', headCertNum: certNumId, members: 2, contracts: 1 }

// Each case gives the households that exist beforehand and those expected afterwards. When merged,
// the local phone 139 stays, while members rise from 1 to 2 and the number H1 is filled in.
// `MEMBER` belongs to the server's household but is head of another one, which must stay as it is.
it.each([
  ['adds it once', [], [{ ...completeHousehold, phone: '137' }]],
  [
    'merges it into the household that was created here for its head',
    [createHouseholdRow(certNumId, '139')],
    [{ ...completeHousehold, phone: '139' }],
  ],
  [
    'gives a grown child’s own household no number',
    [createHouseholdRow('MEMBER', '139')],
    [
      { houseNum: '', headCertNum: 'MEMBER', members: 1, contracts: null, phone: '139' },
      { ...completeHousehold, phone: '137' },
    ],
  ],
  [
    'changes no household that has another number',
    [{ ...createHouseholdRow(certNumId, '139'), houseNum: 'H0' }],
    [{ houseNum: 'H0', headCertNum: certNumId, members: 1, contracts: null, phone: '139' }],
  ],
])('receives the same household for two uploaded archives, and %s', async (_what, rows, expected) => {
  for (const row of rows) await addModel('familyFile', row)
  // These keys are built from the ID number because `storeResults` gets no `keyOf` here and uses
  // that of `profile`.
  const sent = [
    await saveSentRecord('profile', 1, { certNumId: 'MEMBER' }, { certNumId: 'MEMBER' }),
    await saveSentRecord('profile', 2, { certNumId }, { certNumId }),
  ].map((record) => ({ ...record, key: `cert:${record.form.certNumId}` }))
  // Both results contain the same family, so storing the second one must not add or change
  // anything more.
  const results = sent.map(({ form }) => ({ data: { certNumId: form.certNumId, family } }))
  await storeResults('profile', results, sent)
  // `json_array_length` gives null for a list that the form doesn't have, hence `contracts: null`
  // above. An empty `houseNum` sorts before `H1`.
  const households = await sqlModel(
    `SELECT houseNum, headCertNum, data ->> 'familyPhone' AS phone,
       json_array_length(data, '$.familyMemberList') AS members,
       json_array_length(data, '$.contractFormList') AS contracts
     FROM familyFile ORDER BY houseNum`,
  )
  expect(households).toEqual(expected)
})

// Row 2 has the identifier until row 1 receives it. If its number equals the one in `serverData`,
// nobody corrected it here and it follows row 1. If the two differ, the correction was made on
// this device and stays.
it.each([
  ['takes over an ID number that was corrected elsewhere', certNumId, '330106197011230030'],
  ['keeps an ID number that was corrected on this device', '330106195203080029', certNumId],
])(
  'removes the server identifier of an archive that another one has replaced on the server, and %s',
  async (_what, lastServerNumber, expected) => {
    const { id } = serverValues
    const form = { certNumId, residentName: '王秀英', phoneNum: '1' }
    const serverData = JSON.stringify({ ...form, id, certNumId: lastServerNumber })
    // Only row 2 starts with an `itemId`. Row 1 is new and gets the same identifier from the
    // answer, which makes row 2 the former owner.
    await saveSentRecord('profile', 2, { ...form, id }, { certNumId, itemId: id, serverData })
    const sent = await saveSentRecord('profile', 1, { ...form, certNumId: '330106197011230030' })
    await storeResults('profile', [{ code: '0', data: serverValues }], [sent], getKeyOfFirstRow)
    expect(await sqlModel('SELECT certNumId, itemId FROM profile WHERE id = 2')).toEqual([
      { certNumId: expected, itemId: null },
    ])
  },
)

// This kind is a JSON list in the device storage instead of a table, and the resident's ID number
// serves as the row's id.
it('removes accepted special archives from their list, unless they were edited meanwhile', async () => {
  const archives = ['A', 'B', 'C'].map((certNumId) => ({ certNumId, uploadStatus: '2' }))
  const [acceptedArchive, editedArchive, refusedArchive] = archives
  // Earlier versions could store an older archive of the same resident.
  const olderArchive = { ...acceptedArchive, rate: '70' }
  // `B` has a rate that the sent form lacks, as if it had been entered during the upload. `A` is
  // there twice, and both entries must go.
  const storedArchives = [acceptedArchive, { ...editedArchive, rate: '82' }, refusedArchive, olderArchive]
  platform.storage.set('gxyMindList', JSON.stringify(storedArchives))
  // The results come in the reverse order of the sent records, so they can only be assigned by ID
  // number, not by position.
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
  await storeResults('hypertensionArchive', results, sent)
  // `B` stays exactly as edited, although the server accepted its former content. `C` stays with
  // the reason for the refusal.
  expect(JSON.parse(String(platform.storage.get('gxyMindList')))).toEqual([
    { ...editedArchive, rate: '82' },
    { ...refusedArchive, reason: '居民已迁出', uploadStatusTxt: '未上传' },
  ])
})
