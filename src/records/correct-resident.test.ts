/*
 * Tests how a corrected ID number or name spreads from a resident's archive to the other records.
 * Each test starts from uploaded households and visits, a `pushDatas` row, a dietary
 * recommendation, a special archive and an ECG entry, while `profile` has no archive yet. Tests
 * about mix-ups add archives, since these decide whether a record with the former number belongs
 * to the resident. After `correctResidentInRecords` has run in a transaction, the tables and the
 * lists in storage are read again, also to see what would be uploaded.
 */
import { beforeEach, expect, it } from 'vitest'
import { businessTables } from '@/database/business-tables'
import { addModel, findModel } from '@/database/connection'
import { readExams, saveExam } from '@/database/exams'
import { prepareDatabase } from '@/database/ready'
import { findSpecialArchive, upsertSpecialArchiveStorageEntry } from '@/database/special-archives'
import { buildUnsentCondition } from '@/database/unsent'
import { runInTransaction } from '@/database/write-queue'
import { installTestPlatform } from '@/platform/testing'
import { correctResidentInRecords } from './correct-resident'
import { parseRecord } from './stored-record'

/**
 * The final letter matters: the tests also write this number in lower case, which must count as
 * equal.
 */
const WRONG_NUMBER = '11010519491231002X'
const RIGHT_NUMBER = '110105194912310038'
const DAUGHTER_NUMBER = '110119197003150158'

/**
 * Covers the places where a household can contain the number: the head, a member and a contract
 * item. In the second household the head is the daughter, so the resident's number is found only
 * in `data`.
 */
const households = [
  {
    id: 1,
    headCertNum: WRONG_NUMBER,
    headResidentName: '李秀英',
    familyMemberList: [{ certNumId: WRONG_NUMBER, residentName: '李秀英' }, { certNumId: DAUGHTER_NUMBER }],
    contractFormList: [{ contractItemList: [{ residentName: '李秀英' }] }],
  },
  {
    id: 2,
    headCertNum: DAUGHTER_NUMBER,
    familyMemberList: [{ certNumId: DAUGHTER_NUMBER }, { certNumId: WRONG_NUMBER.toLowerCase() }],
    contractFormList: [{ contractItemList: [{ certNumId: WRONG_NUMBER }] }],
  },
  // Another resident, who was entered under the same ID number by mistake.
  {
    id: 3,
    headCertNum: DAUGHTER_NUMBER,
    familyMemberList: [{ certNumId: WRONG_NUMBER, residentName: '赵大明' }],
  },
]

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
  // `data` repeats the head's number and name from the columns, and the correction has to change
  // both places. The `id` stays out of `data`.
  for (const { id, headCertNum, ...lists } of households) {
    const data = JSON.stringify({ headCertNum, ...lists })
    const { headResidentName } = lists
    await addModel('familyFile', { id, headCertNum, headResidentName, uploadStatus: '已上传', data })
  }
  for (const [id, certNumId] of [WRONG_NUMBER, DAUGHTER_NUMBER].entries()) {
    await addModel('followUp', { id, certNumId, uploadStatus: '已上传', data: JSON.stringify({ certNumId }) })
  }
  await addModel('pushDatas', { id: 1, certNumId: WRONG_NUMBER, statusName: '已上传' })
  await addModel('tcm_dietary_followup', { id: 1, certNumId: WRONG_NUMBER, uploadStatus: '已下单' })
  upsertSpecialArchiveStorageEntry('gxyMindList', { certNumId: WRONG_NUMBER, height: '165' })
  saveExam('pushDatasEcgs', { barcodeNum: '5', certNumId: WRONG_NUMBER }, '2026-03-05')
})

/**
 * Changes both number and name unless a test passes something else. The former values are fixed,
 * so passing the same number again tests a correction of the name alone.
 */
const correctResident = (now = { certNumId: RIGHT_NUMBER, residentName: '李秀兰' }, options = {}) =>
  runInTransaction((tx) =>
    correctResidentInRecords(tx, { certNumId: WRONG_NUMBER, residentName: '李秀英' }, now, options),
  )

it('corrects the ID number in all records of the resident, but not in those of others', async () => {
  // The sum is 7: households 1 and 2, the visit with id 0, and one each from `pushDatas`, the
  // dietary recommendations, the special archives and the exams.
  expect(await correctResident()).toBe(7)
  const householdRows = await findModel<{ data: string }>('familyFile', 'true ORDER BY id')
  // `familyMembers` is rebuilt from the corrected member list. The daughter has no name there, so
  // nothing stands before her `@`. The third household keeps its status, because its member with
  // this number has another name.
  expect(householdRows).toMatchObject([
    {
      headCertNum: RIGHT_NUMBER,
      headResidentName: '李秀兰',
      familyMembers: '李秀兰@，@',
      uploadStatus: '未上传',
    },
    { headCertNum: DAUGHTER_NUMBER, uploadStatus: '未上传' },
    { headCertNum: DAUGHTER_NUMBER, uploadStatus: '已上传' },
  ])
  expect(householdRows.map(({ data }) => parseRecord(data))).toMatchObject([
    {
      headCertNum: RIGHT_NUMBER,
      familyMemberList: [{ certNumId: RIGHT_NUMBER }, { certNumId: DAUGHTER_NUMBER }],
    },
    {
      familyMemberList: [{ certNumId: DAUGHTER_NUMBER }, { certNumId: RIGHT_NUMBER }],
      contractFormList: [{ contractItemList: [{ certNumId: RIGHT_NUMBER }] }],
    },
    { familyMemberList: [{ certNumId: WRONG_NUMBER }] },
  ])
  expect(await findModel('followUp', 'true ORDER BY id')).toMatchObject([
    { certNumId: RIGHT_NUMBER, uploadStatus: '未上传', data: JSON.stringify({ certNumId: RIGHT_NUMBER }) },
    { certNumId: DAUGHTER_NUMBER, uploadStatus: '已上传' },
  ])
  expect(await findModel('pushDatas')).toMatchObject([{ certNumId: RIGHT_NUMBER, statusName: '未上传' }])
  expect(await findModel('tcm_dietary_followup')).toMatchObject([
    { certNumId: RIGHT_NUMBER, uploadStatus: '已下单' },
  ])
  // The special archive moves to the new number with its other values, and the entry under the
  // former number is deleted. Otherwise the resident would have two.
  expect(findSpecialArchive('gxyMindList', RIGHT_NUMBER)).toMatchObject({ height: '165' })
  expect(findSpecialArchive('gxyMindList', WRONG_NUMBER)).toBeUndefined()
  expect(readExams('pushDatasEcgs')[0]).toMatchObject({
    newElectrocardiogramList: { certNumId: RIGHT_NUMBER },
  })
})

// `onlyUnsent` has no effect on a correction of the name alone, so the uploaded household must get
// the new name in both cases.
it.each([
  ['after an edit', {}],
  ['after a synchronisation', { onlyUnsent: true }],
])('corrects the name in all records and uploads none of them again: %s', async (_, options) => {
  // The two visits differ only in the name, so the name alone decides which one is corrected.
  await addModel('followUp', [
    { id: 7, certNumId: WRONG_NUMBER, residentName: '李秀英', uploadStatus: '未上传', data: '{}' },
    { id: 8, certNumId: WRONG_NUMBER, residentName: '赵大明', uploadStatus: '未上传', data: '{}' },
  ])
  const findUnsentHouseholds = () => findModel('familyFile', buildUnsentCondition(businessTables.familyFile))
  await correctResident({ certNumId: WRONG_NUMBER.toLowerCase(), residentName: '李秀兰' }, options)
  // The former name must also disappear from the contract item, which has no ID number of its own
  // to recognise the resident by.
  expect(await findModel('familyFile', 'id = 1')).toMatchObject([
    {
      headResidentName: '李秀兰',
      familyMembers: '李秀兰@，@',
      data: expect.not.stringContaining('李秀英'),
    },
  ])
  expect(await findModel('familyFile', 'id = 3')).toMatchObject([{ data: expect.stringContaining('赵大明') }])
  expect(await findUnsentHouseholds()).toEqual([])
  expect(await findModel('followUp', 'id > 6 ORDER BY id')).toMatchObject([
    { residentName: '李秀兰', uploadStatus: '未上传' },
    { residentName: '赵大明' },
  ])
})

const createArchive = (certNumId: string, residentName: string) => ({ certNumId, residentName })

// In the second case all names agree, so only the count can stop the correction: two archives have
// the new number, and the former number is a valid one. In the third case the former number is
// shared, so a record needs the resident's name to be corrected.
it.each<{ what: string; archives: ReturnType<typeof createArchive>[]; correctedNames: string[] }>([
  {
    what: 'corrects nothing if the new number belongs to another resident',
    archives: [createArchive(RIGHT_NUMBER, '赵大明')],
    correctedNames: [],
  },
  {
    what: 'corrects nothing if the new number belongs to a resident with the same name',
    archives: [createArchive(RIGHT_NUMBER, '李秀英')],
    correctedNames: [],
  },
  {
    what: 'corrects only records with the resident’s name if the former number belongs to another resident',
    archives: [createArchive(WRONG_NUMBER.toLowerCase(), '赵大明')],
    correctedNames: ['李秀英'],
  },
  {
    what: 'corrects nothing if the former number belongs to a resident with the same name',
    archives: [createArchive(WRONG_NUMBER, '李秀英')],
    correctedNames: [],
  },
  {
    what: 'corrects no record with another name, even if that resident has no archive',
    archives: [],
    correctedNames: ['李秀英', '李秀英'],
  },
])('$what', async ({ archives, correctedNames }) => {
  // The resident's own archive comes first and already has the new number, as
  // `correctResidentInRecords` expects. Alone it is no obstacle, because one archive with a
  // matching name is allowed there.
  await addModel('profile', [createArchive(RIGHT_NUMBER, '李秀英'), ...archives])
  const names = ['李秀英', '赵大明']
  await addModel(
    'followUp',
    names.map((name) => ({ ...createArchive(WRONG_NUMBER, name), data: '{}' })),
  )
  await correctResident({ certNumId: RIGHT_NUMBER, residentName: '李秀英' })
  const correctedVisits = await findModel<{ residentName: string | null }>('followUp', 'certNumId = ?', [
    RIGHT_NUMBER,
  ])
  // The last case gives two names because the visit from `beforeEach` is corrected, too, and
  // receives the name that it lacked. The visit with the other name stays under the former number.
  expect(correctedVisits.map(({ residentName }) => residentName ?? '').sort()).toEqual(correctedNames)
  // The first household names the resident as its head, so it must change in the same cases as the
  // visit with that name.
  const headCertNum = correctedNames.length ? RIGHT_NUMBER : WRONG_NUMBER
  expect(await findModel('familyFile', 'id = 1')).toMatchObject([{ headCertNum }])
})

it('recognises a name that was typed with another kind of dot', async () => {
  const [before, now] = [createArchive(WRONG_NUMBER, '阿依·古丽'), createArchive(RIGHT_NUMBER, '阿依·古丽')]
  await addModel('profile', now)
  // The dot in this name is a different character from the one in the archive. Without normalised
  // names, the visit would count as another resident's and keep the former number.
  await addModel('followUp', { ...createArchive(WRONG_NUMBER, '阿依•古丽'), data: '{}' })
  await runInTransaction((tx) => correctResidentInRecords(tx, before, now))
  expect(await findModel('followUp', 'certNumId = ?', [WRONG_NUMBER])).toEqual([])
})
