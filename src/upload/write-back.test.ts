/*
 * Checks what the server's answers change in local rows. Most cases store a row, hand that same
 * row with a made-up result to `writeBack`, then read the table back to compare columns and form.
 * The household cases look at a second table that a profile upload also fills, and the last case
 * covers a list kept in platform storage instead of the database.
 */
import { beforeEach, expect, it } from 'vitest'
import { addModel, connect, initTable, sqlModel } from '@/database/connection'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import type { StoredRecord } from '@/records/stored'
import { kinds } from './kinds'
import { writeBackSpecialArchives } from './special-archives'
import { writeBack } from './write-back'

const certNumId = '330106195203080016'
const drugs = [{ drugName: '二甲双胍' }]

// The tests reuse id 1 and query whole tables without a condition, so each relies on finding no
// rows from an earlier one.
beforeEach(async () => {
  installTestPlatform()
  await connect()
  for (const table of ['profile', 'followUp', 'commonFollowUp', 'familyFile']) await initTable(table)
})

/**
 * Returns the row as sent, with exactly the text that was stored. `writeBack` compares the two
 * texts, and only if they are equal does it set the status and reason. `columns` go into the row
 * but not into the returned record.
 */
async function store(table: string, id: number, form: StoredRecord, columns: object = {}) {
  const data = JSON.stringify(form)
  await addModel(table, { id, data, ...columns })
  return { id, data, form, serverIds: [], key: String(id) }
}

/**
 * The id has 19 digits, more than a JavaScript number holds exactly, so it has to stay text.
 */
const answer = { id: '1672793146020962305', inputter: '周明慧', inputterId: 'D0001' }

// A blank or absent value keeps the known one, as with `infoNum` and the `copd` drugs, but an
// empty list counts as a value and replaces the drugs. Fields that a kind doesn't take from the
// server are dropped, such as `examNum` for `common`.
it.each<[keyof typeof kinds, StoredRecord, StoredRecord, StoredRecord]>([
  ['profile', { infoNum: 'N1' }, { infoNum: '', versionNo: 2 }, { infoNum: 'N1', versionNo: 2 }],
  [
    'tnb',
    { diabatesFollowUpCurdrugstatList: drugs },
    { diabatesFollowUpCurdrugstatList: [] },
    { diabatesFollowUpCurdrugstatList: [] },
  ],
  ['common', { followupType: '' }, { followupType: '常规随访', examNum: 'S1' }, { followupType: '常规随访' }],
  [
    'copd',
    { copdFollowUpCurdrugstatList: drugs },
    { examNum: 'S1' },
    { copdFollowUpCurdrugstatList: drugs, examNum: 'S1' },
  ],
  ['copdActive', { copdDrugList: drugs }, { copdDrugList: [], versionNo: 2 }, { copdDrugList: [] }],
])('takes over what the platform gives a record: %s', async (name, form, given, expected) => {
  // The constant key equals the one that `store` derives from id 1, so the result finds its row.
  const kind = { ...kinds[name], keyOf: () => '1' }
  const sent = await store(kind.table, 1, form)
  await writeBack(kind, [{ data: { ...answer, ...given } }], [sent])
  const [row] = await sqlModel(`SELECT * FROM ${kind.table}`)
  expect(row).toMatchObject({ itemId: answer.id, uploadStatus: '已上传', reason: '' })
  expect(JSON.parse(String(row!.data))).toEqual({ ...answer, ...expected })
})

it('keeps a known identifier when a refusal brings none', async () => {
  const kind = { ...kinds.gxy, keyOf: () => '1' }
  const sent = await store('followUp', 1, { id: '5', inputter: '李国栋' }, { itemId: 5 })
  await writeBack(kind, [{ code: '1', failMsg: '居民已迁出', data: { id: '' } }], [sent])
  // The unchanged `data` also shows that a refusal leaves `inputter` alone.
  expect(await sqlModel('SELECT itemId, uploadStatus, reason, data FROM followUp')).toEqual([
    { itemId: 5, uploadStatus: '上传失败', reason: '居民已迁出', data: sent.data },
  ])
})

const family = { id: 'F1', houseNum: 'H1', headCertNum: certNumId, headResidentName: '王秀英' }

it.each([
  ['adds it once', [], [{ houseNum: 'H1', headCertNum: certNumId, uploadStatus: '已上传' }]],
  [
    'gives the resident’s own its number',
    [{ headCertNum: certNumId, uploadStatus: '未上传' }],
    [{ houseNum: 'H1', headCertNum: certNumId, uploadStatus: '未上传' }],
  ],
  [
    'leaves one with its number alone',
    [{ houseNum: 'H1', headCertNum: 'X' }],
    [{ houseNum: 'H1', headCertNum: 'X', uploadStatus: null }],
  ],
])('with the household of two archives, %s', async (_what, known, expected) => {
  for (const row of known) await addModel('familyFile', row)
  const sent = [
    await store('profile', 1, { certNumId: 'member' }, { certNumId: 'member' }),
    await store('profile', 2, { certNumId }, { certNumId }),
  ].map((record) => ({ ...record, key: `cert:${record.form.certNumId}` }))
  // Both results carry the same household, yet it may be added only once.
  const results = sent.map(({ form }) => ({ data: { certNumId: form.certNumId, family } }))
  await writeBack(kinds.profile, results, sent)
  expect(await sqlModel('SELECT houseNum, headCertNum, uploadStatus FROM familyFile')).toEqual(expected)
})

it('takes accepted special archives out of their list, unless they were changed meanwhile', () => {
  const [accepted, changed, refused] = ['A', 'B', 'C'].map((certNumId) => ({ certNumId, uploadStatus: '2' }))
  platform.storage.set('gxyMindList', JSON.stringify([accepted, { ...changed, rate: '82' }, refused]))
  // The results come in reverse order, so they must be matched by `certNumId`, not by position.
  const results = [
    { code: '1', failMsg: '居民已迁出', data: { certNumId: 'C' } },
    { data: { certNumId: 'B' } },
    { data: { certNumId: 'A' } },
  ]
  const summary = writeBackSpecialArchives('gxyMindList', results, [accepted!, changed!, refused!])
  // B counts as a success but stays listed, because its stored `rate` was not in what was sent.
  expect(summary).toEqual({
    success: 2,
    fail: 1,
    list: [
      { ...changed, rate: '82' },
      { ...refused, reason: '居民已迁出', uploadStatusTxt: '未上传' },
    ],
  })
  expect(JSON.parse(String(platform.storage.get('gxyMindList')))).toEqual(summary.list)
})
