/*
 * Checks which records follow a resident whose ID number or name was corrected, and which stay as
 * they were. Before each test the same data is written: three households, two visits, a
 * `pushDatas` row, a dietary recommendation, a special archive and an ECG entry, but no archive in
 * `profile`. The tests add archives or visits to it, run `correctResidentInRecords` in a
 * transaction and then read the tables and the lists in storage again. The rows written beforehand
 * count in the later expectations, too.
 */
import { beforeEach, expect, it } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, findModel } from '@/database/connection'
import { readExams, saveExam } from '@/database/exam-entries'
import { prepareDatabase } from '@/database/ready'
import { findSpecialArchive, upsertSpecialArchiveStorageEntry } from '@/database/special-archives'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { installTestPlatform } from '@/platform/testing'
import { correctResidentInRecords } from './correct-person'
import { parseRecord } from './stored'

/**
 * Ends in a letter, so its lower-case form is another string for the same number. Some tests write
 * it that way, and a plain comparison of strings would miss those records.
 */
const WRONG = '11010519491231002X'
const RIGHT = '110105194912310038'
const DAUGHTER = '110119197003150158'

/**
 * The second household has the number only inside `data`, below another head, so it can't be found
 * by the head's column. In the first one, the contract item has a name but no number.
 */
const households = [
  {
    id: 1,
    headCertNum: WRONG,
    headResidentName: '李秀英',
    familyMemberList: [{ certNumId: WRONG, residentName: '李秀英' }, { certNumId: DAUGHTER }],
    contractFormList: [{ contractItemList: [{ residentName: '李秀英' }] }],
  },
  {
    id: 2,
    headCertNum: DAUGHTER,
    familyMemberList: [{ certNumId: DAUGHTER }, { certNumId: WRONG.toLowerCase() }],
    contractFormList: [{ contractItemList: [{ certNumId: WRONG }] }],
  },
  // Somebody else, who was entered under the same number.
  { id: 3, headCertNum: DAUGHTER, familyMemberList: [{ certNumId: WRONG, residentName: '赵大明' }] },
]

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
  for (const { id, headCertNum, ...lists } of households) {
    const data = JSON.stringify({ headCertNum, ...lists })
    const { headResidentName } = lists
    await addModel('familyFile', { id, headCertNum, headResidentName, uploadStatus: '已上传', data })
  }
  // The index becomes the id: the resident's visit is 0, the daughter's is 1. Neither has a name,
  // so the first follows only while nobody else is filed under the wrong number.
  for (const [id, certNumId] of [WRONG, DAUGHTER].entries()) {
    await addModel('followUp', { id, certNumId, uploadStatus: '已上传', data: JSON.stringify({ certNumId }) })
  }
  await addModel('pushDatas', { id: 1, certNumId: WRONG, statusName: '已上传' })
  await addModel('tcm_dietary_followup', { id: 1, certNumId: WRONG, uploadStatus: '已下单' })
  upsertSpecialArchiveStorageEntry('gxyMindList', { certNumId: WRONG, height: '165' })
  saveExam('pushDatasEcgs', { barcodeNum: '5', certNumId: WRONG }, '2026-03-05')
})

const correct = (now = { certNumId: RIGHT, residentName: '李秀兰' }, options = {}) =>
  runInTransaction((tx) =>
    correctResidentInRecords(tx, { certNumId: WRONG, residentName: '李秀英' }, now, options),
  )

it('gives everything that the device has of a person the right number, and nothing of anybody else', async () => {
  // Two households, one visit, one `pushDatas` row, one dietary row, one special archive and one
  // exam: 2 + 1 + 1 + 1 + 1 + 1 = 7. The third household has the number beside another name and is
  // skipped.
  expect(await correct()).toBe(7)
  const files = await findModel<{ data: string }>('familyFile', 'true ORDER BY id')
  expect(files).toMatchObject([
    { headCertNum: RIGHT, headResidentName: '李秀兰', familyMembers: '李秀兰@，@', uploadStatus: '未上传' },
    { headCertNum: DAUGHTER, uploadStatus: '未上传' },
    { headCertNum: DAUGHTER, uploadStatus: '已上传' },
  ])
  expect(files.map(({ data }) => parseRecord(data))).toMatchObject([
    { headCertNum: RIGHT, familyMemberList: [{ certNumId: RIGHT }, { certNumId: DAUGHTER }] },
    {
      familyMemberList: [{ certNumId: DAUGHTER }, { certNumId: RIGHT }],
      contractFormList: [{ contractItemList: [{ certNumId: RIGHT }] }],
    },
    { familyMemberList: [{ certNumId: WRONG }] },
  ])
  // The string in `data` has to match exactly, so the correction must not add a name to a record
  // that had none.
  expect(await findModel('followUp', 'true ORDER BY id')).toMatchObject([
    { certNumId: RIGHT, uploadStatus: '未上传', data: JSON.stringify({ certNumId: RIGHT }) },
    { certNumId: DAUGHTER, uploadStatus: '已上传' },
  ])
  expect(await findModel('pushDatas')).toMatchObject([{ certNumId: RIGHT, statusName: '未上传' }])
  // The order status stays, because `correctDietary` writes the number and the name and no status.
  expect(await findModel('tcm_dietary_followup')).toMatchObject([
    { certNumId: RIGHT, uploadStatus: '已下单' },
  ])
  expect(findSpecialArchive('gxyMindList', RIGHT)).toMatchObject({ height: '165' })
  expect(findSpecialArchive('gxyMindList', WRONG)).toBeUndefined()
  expect(readExams('pushDatasEcgs')[0]).toMatchObject({ newElectrocardiogramList: { certNumId: RIGHT } })
})

// Both cases must end alike: while the number stays the same, `correctResidentInRecords` ignores
// `onlyUnsent`, so the name reaches uploaded households, too.
it.each([
  ['corrected here', {}],
  ['that a synchronisation has brought', { onlyUnsent: true }],
])(
  'gives what the device has of a person the name %s, and sends nothing again for that',
  async (_, options) => {
    await addModel('followUp', [
      { id: 7, certNumId: WRONG, residentName: '李秀英', uploadStatus: '未上传', data: '{}' },
      { id: 8, certNumId: WRONG, residentName: '赵大明', uploadStatus: '未上传', data: '{}' },
    ])
    const unsent = () => findModel('familyFile', buildUnsentCondition(businessTables.familyFile))
    await correct({ certNumId: WRONG.toLowerCase(), residentName: '李秀兰' }, options)
    expect(await findModel('familyFile', 'id = 1')).toMatchObject([
      {
        headResidentName: '李秀兰',
        familyMembers: '李秀兰@，@',
        data: expect.not.stringContaining('李秀英'),
      },
    ])
    expect(await findModel('familyFile', 'id = 3')).toMatchObject([
      { data: expect.stringContaining('赵大明') },
    ])
    // The correction rewrites `data` but puts the former marks of an edit back, so the uploaded
    // household must not turn up among the unsent ones.
    expect(await unsent()).toEqual([])
    expect(await findModel('followUp', 'id > 6 ORDER BY id')).toMatchObject([
      { residentName: '李秀兰', uploadStatus: '未上传' },
      { residentName: '赵大明' },
    ])
  },
)

const filed = (certNumId: string, residentName: string) => ({ certNumId, residentName })

// `followed` lists the names on the visits that end up under the right number. An empty list means
// that the correction gave up before it changed anything.
it.each<{ what: string; archives: ReturnType<typeof filed>[]; followed: string[] }>([
  {
    what: 'leaves all where it is when the new number is another resident’s',
    archives: [filed(RIGHT, '赵大明')],
    followed: [],
  },
  {
    what: 'leaves all where it is when the new number is a namesake’s',
    archives: [filed(RIGHT, '李秀英')],
    followed: [],
  },
  {
    what: 'takes from somebody who had the same number only what names the person',
    archives: [filed(WRONG.toLowerCase(), '赵大明')],
    followed: ['李秀英'],
  },
  {
    what: 'takes nothing from a namesake who had the same number',
    archives: [filed(WRONG, '李秀英')],
    followed: [],
  },
  {
    what: 'leaves the records of somebody who has no archive',
    archives: [],
    followed: ['李秀英', '李秀英'],
  },
])('$what', async ({ archives, followed }) => {
  // The first archive is the corrected one itself, which already has the right number when the
  // correction runs. A further one with that number makes two, and then even an equal name doesn't
  // prove that it is the same person.
  await addModel('profile', [filed(RIGHT, '李秀英'), ...archives])
  const names = ['李秀英', '赵大明']
  await addModel(
    'followUp',
    names.map((name) => ({ ...filed(WRONG, name), data: '{}' })),
  )
  await correct({ certNumId: RIGHT, residentName: '李秀英' })
  const found = await findModel<{ residentName: string | null }>('followUp', 'certNumId = ?', [RIGHT])
  // With no other archive, two visits follow: the named one and the nameless one from
  // `beforeEach`, whose empty name is filled in. If somebody else has the wrong number, the
  // nameless one stays behind.
  expect(found.map(({ residentName }) => residentName ?? '').sort()).toEqual(followed)
  const headCertNum = followed.length ? RIGHT : WRONG
  expect(await findModel('familyFile', 'id = 1')).toMatchObject([{ headCertNum }])
})

it('knows a name also with the dot of another keyboard', async () => {
  const [before, now] = [filed(WRONG, '阿依·古丽'), filed(RIGHT, '阿依·古丽')]
  await addModel('profile', now)
  await addModel('followUp', { ...filed(WRONG, '阿依•古丽'), data: '{}' })
  await runInTransaction((tx) => correctResidentInRecords(tx, before, now))
  // The nameless visit from `beforeEach` has to be gone from here as well. It follows because no
  // archive has the wrong number.
  expect(await findModel('followUp', 'certNumId = ?', [WRONG])).toEqual([])
})
