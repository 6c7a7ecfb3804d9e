import { beforeEach, expect, it } from 'vitest'
import { addModel, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { findSpecialArchive, upsertSpecialArchiveStorageEntry } from '@/database/special-archives'
import { runInTransaction } from '@/database/write-queue'
import { installTestPlatform } from '@/platform/testing'
import { correctPerson } from './correct-person'
import { examEntries, saveExam } from './exam-entries'
import { readRecord } from './stored'

const WRONG = '11010519491231002X'
const RIGHT = '110105194912310038'
const DAUGHTER = '110119197003150158'

const households = [
  {
    id: 1,
    headCertNum: WRONG,
    headResidentName: '李秀英',
    familyMemberList: [{ certNumId: WRONG, residentName: '李秀英' }, { certNumId: DAUGHTER }],
  },
  {
    id: 2,
    headCertNum: DAUGHTER,
    familyMemberList: [{ certNumId: DAUGHTER }, { certNumId: WRONG.toLowerCase() }],
    contractFormList: [{ contractItemList: [{ certNumId: WRONG }] }],
  },
]

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
  for (const { id, headCertNum, ...lists } of households) {
    const data = JSON.stringify({ headCertNum, ...lists })
    const { headResidentName } = lists
    await addModel('familyFile', { id, headCertNum, headResidentName, uploadStatus: '已上传', data })
  }
  for (const [id, certNumId] of [WRONG, DAUGHTER].entries()) {
    await addModel('followUp', { id, certNumId, uploadStatus: '已上传', data: JSON.stringify({ certNumId }) })
  }
  await addModel('pushDatas', { id: 1, certNumId: WRONG, statusName: '已上传' })
  await addModel('tcm_dietary_followup', { id: 1, certNumId: WRONG, uploadStatus: '已下单' })
  upsertSpecialArchiveStorageEntry('gxyMindList', { certNumId: WRONG, height: '165' })
  saveExam('pushDatasEcgs', { barcodeNum: '5', certNumId: WRONG }, '2026-03-05')
})

const correct = () =>
  runInTransaction((tx) =>
    correctPerson(tx, { certNumId: WRONG }, { certNumId: RIGHT, residentName: '李秀兰' }),
  )

it('gives everything that the device has of a person the right number, and nothing of anybody else', async () => {
  expect(await correct()).toBe(7)
  const files = await findModel<{ data: string }>('familyFile', 'true ORDER BY id')
  expect(files).toMatchObject([
    { headCertNum: RIGHT, headResidentName: '李秀兰', familyMembers: '李秀兰@，@', uploadStatus: '未上传' },
    { headCertNum: DAUGHTER, uploadStatus: '未上传' },
  ])
  expect(files.map(({ data }) => readRecord(data))).toMatchObject([
    { headCertNum: RIGHT, familyMemberList: [{ certNumId: RIGHT }, { certNumId: DAUGHTER }] },
    {
      familyMemberList: [{ certNumId: DAUGHTER }, { certNumId: RIGHT }],
      contractFormList: [{ contractItemList: [{ certNumId: RIGHT }] }],
    },
  ])
  expect(await findModel('followUp', 'true ORDER BY id')).toMatchObject([
    { certNumId: RIGHT, uploadStatus: '未上传', data: JSON.stringify({ certNumId: RIGHT }) },
    { certNumId: DAUGHTER, uploadStatus: '已上传' },
  ])
  expect(await findModel('pushDatas')).toMatchObject([{ certNumId: RIGHT, statusName: '未上传' }])
  expect(await findModel('tcm_dietary_followup')).toMatchObject([
    { certNumId: RIGHT, uploadStatus: '已下单' },
  ])
  expect(findSpecialArchive('gxyMindList', RIGHT)).toMatchObject({ height: '165' })
  expect(findSpecialArchive('gxyMindList', WRONG)).toBeUndefined()
  expect(examEntries('pushDatasEcgs')[0]).toMatchObject({ newElectrocardiogramList: { certNumId: RIGHT } })
})

it('takes nothing from somebody who has an archive under the former number', async () => {
  await addModel('profile', { id: 1, certNumId: WRONG.toLowerCase() })
  expect(await correct()).toBe(0)
  expect(await findModel('followUp', 'certNumId = ?', [WRONG])).toHaveLength(1)
})
