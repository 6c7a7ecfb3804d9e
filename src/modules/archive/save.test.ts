/*
 * Checks what happens to an archive, its household and its first visits when the archive is saved
 * and uploaded. The tests share one resident, prepare rows with `addModel`, call the function and
 * read the rows back. Values are often checked both in a row's columns and in its parsed `data`,
 * because they are stored in both places. Tests of the upload call `finish` directly with a
 * made-up server result, so nothing is sent.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel, initTable, openDatabase } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { parseRecord } from '@/records/stored-record'
import type { MatchedResult } from '@/upload/types'
import { archiveToForm } from './open'
import { baseInfoData } from './record'
import { saveArchive, updateRecordsAfterSave } from './save'
import { archiveUpload } from './upload'

const LI = { residentName: '李秀英', certNumId: '11011919480315012X', divisionId: 'G1' }
const archive = { ...baseInfoData, ...LI, householderRel: 'y', phoneNum: '139', currentAdd: '东岭村1号' }

beforeEach(async () => {
  installTestPlatform()
  await prepareDatabase()
})

it('keeps values that the server assigned while the archive’s form was open', async () => {
  // The `id` stands for one copied from another archive. Without a row `id`, `saveArchive` treats
  // the values as a new archive and must empty it.
  const copiedArchive = { ...archive, id: 'of another archive' }
  const { id } = await saveArchive({ read: {}, shown: {}, now: copiedArchive }, [], false)
  const [createdRow] = await findModel<{ data: string }>('profile', 'id = ?', [id])
  expect(parseRecord(createdRow!.data)).toMatchObject({
    id: '',
    compeleteRate: expect.stringMatching(/^\d+$/),
  })

  // The stored row has server values, while the edit below is built from `archive`, as if the form
  // had been opened before they arrived. The 19-digit `id` is larger than a JavaScript number can
  // hold exactly, so it is expected back as a string with all its digits.
  await addModel('profile', { id: 7, data: '{"id":1234567890123456789,"versionNo":2,"infoNum":"N7"}' })
  const edit = { id: 7, read: archive, shown: archive, now: { ...archive, phoneNum: '138' } }
  await saveArchive(edit, [], false)
  const [row] = await findModel<{ data: string }>('profile', 'id = 7')
  expect(row).toMatchObject({ infoNum: 'N7', uploadStatus: '未上传', certNumId: LI.certNumId })
  expect(parseRecord(row!.data)).toMatchObject({
    id: '1234567890123456789',
    versionNo: 2,
    residentName: '李秀英',
  })
  // No row has the `id` 8, so the save must fail instead of quietly creating an archive.
  await expect(saveArchive({ ...edit, id: 8 }, [], false)).rejects.toThrow('已不存在')
})

// The doctor list decides first, even over a stored name. For a number that isn't in the list,
// such as D9, the stored name is used, then the creator's name if the creator has the same number,
// and otherwise nothing. Without a number, the creator's name is shown.
it.each([
  [{ respDoc: 'D2' }, '李国栋'],
  [{ respDoc: 'D2', respDocName: '周明慧' }, '李国栋'],
  [{ respDoc: 'D9', respDocName: '陈秀兰' }, '陈秀兰'],
  [{ respDoc: 'D9' }, ''],
  [{ respDoc: 'D9', createPer: 'D9' }, '周明慧'],
  [{}, '周明慧'],
])('shows the responsible doctor’s name for the archive %j', (stored, respDocName) => {
  // The entry with an empty number must not be taken for the doctor of an archive without
  // `respDoc`.
  setCachedConfig('doctorList', [
    { doctorNo: '', name: '管理员' },
    { doctorNo: 'D2', name: '李国栋' },
  ])
  const form = archiveToForm({ createPer: 'D1', createName: '周明慧', ...stored }, [])
  expect(form.respDocName).toBe(respDocName)
})

it('creates an archive’s household and first visits only once', async () => {
  // This diabetes visit has the ID number with a small x. It must still count as the resident's,
  // so only the hypertension visit is created below.
  await addModel('followUp', { id: 1, type: 2, certNumId: LI.certNumId.toLowerCase() })
  const firstResult = await updateRecordsAfterSave(archive, ['hypertension', 'diabetes'])
  expect(firstResult).toEqual({ done: ['已新建家庭档案', '已创建高血压随访'], failed: [] })
  expect(await findModel('followUp', 'type = 1')).toMatchObject([
    { compeleteRate: '10', uploadStatus: '未上传' },
  ])

  // The second run finds the household and the visits of the first. It updates the household but
  // reports nothing, because messages are only given for what was created.
  const editedArchive = { ...archive, residentName: '李秀兰', phoneNum: '', currentAdd: '西岭村2号' }
  expect(await updateRecordsAfterSave(editedArchive, ['hypertension'])).toEqual({ done: [], failed: [] })
  const households = await findModel<{ data: string }>('familyFile', 'true')
  expect(households).toMatchObject([
    { headResidentName: '李秀兰', familyMembers: '李秀兰@02', detailAddr: '西岭村2号' },
  ])
  expect(parseRecord(households[0]!.data)).toMatchObject({
    // The phone number was cleared in the archive, but stays in the household.
    familyPhone: '139',
    detailAddr: '西岭村2号',
    familyMemberList: [{ relationship: '02' }],
  })
})

// The household's phone number differs from the archive's from the start, which shows whether
// unchanged values are left alone.
it('copies only changed values from an archive to its household, and creates no second household if another resident is the head', async () => {
  const householdValues = {
    familyPhone: '137',
    detailAddr: '东岭村1号',
    divisionId: 'G1',
    divisionName: '东岭村',
  }
  const data = JSON.stringify({ ...householdValues, familyMemberList: [LI] })
  await addModel('familyFile', { id: 1, headCertNum: LI.certNumId, uploadStatus: '已上传', data })
  const readHousehold = async () => {
    const [row] = await findModel<{ uploadStatus: string; data: string }>('familyFile')
    return { uploadStatus: row!.uploadStatus, ...parseRecord(row!.data) }
  }
  // The archive equals its former version, so 137 must not become 139, and the household must stay
  // marked as uploaded.
  await updateRecordsAfterSave(archive, [], archive)
  expect(await readHousehold()).toMatchObject({ uploadStatus: '已上传', ...householdValues })
  const newValues = { currentAdd: '西岭村2号', divisionId: 'G2', divisionName: '西岭村' }
  await updateRecordsAfterSave({ ...archive, ...newValues }, [], archive)
  // The household stores the archive's `currentAdd` as `detailAddr`; the region keys have the same
  // names in both.
  const { currentAdd: detailAddr, ...grid } = newValues
  expect(await readHousehold()).toMatchObject({
    uploadStatus: '未上传',
    ...householdValues,
    detailAddr,
    ...grid,
  })

  // Now another resident is the head. The archive was already marked as a head's before, so this
  // save is no reason to create a household.
  await editRow('familyFile', 1, { headCertNum: '110119197003150158' })
  expect(await updateRecordsAfterSave(archive, [], archive)).toEqual({ done: [], failed: [] })
})

// The head's number changes from 10号 to 3号院. A household with 10号 follows, while 9号 or an empty
// number was not the head's and stays. The full address changes in each case.
it.each([
  ['10号', '3号院'],
  ['9号', '9号'],
  ['', ''],
])(
  'updates the household’s door number only if it was the same as its head’s: %j becomes %j',
  async (famAddrNo, expectedNumber) => {
    const data = JSON.stringify({ famAddrNo, familyMemberList: [LI] })
    await addModel('familyFile', { id: 1, headCertNum: LI.certNumId, data })
    const movedArchive = { ...archive, currentAdd: '新华路3号院', addressNumber: '3号院' }
    await updateRecordsAfterSave(movedArchive, [], { ...archive, addressNumber: '10号' })
    const [household] = await findModel<{ data: string }>('familyFile')
    expect(parseRecord(household!.data)).toMatchObject({
      detailAddr: '新华路3号院',
      famAddrNo: expectedNumber,
    })
  },
)

it.each([
  [true, /仍是王秀英家的成员/],
  [false, /^已新建家庭档案$/],
])(
  'tells a new head to leave the former household if the server requires it: %s',
  async (houseNumCheck, expectedMessage) => {
    setCachedConfig('setOptions', { houseNumCheck })
    const data = JSON.stringify({ familyMemberList: [LI] })
    await addModel('familyFile', { headCertNum: '110119197003150158', headResidentName: '王秀英', data })
    // The former archive has `n`, so the resident has just become a head and gets a household,
    // although 王秀英's still lists them as a member.
    const { done } = await updateRecordsAfterSave(archive, [], { ...archive, householderRel: 'n' })
    expect(done).toEqual([expect.stringMatching(expectedMessage)])
  },
)

it('stores the household that the server returns for an uploaded archive', async () => {
  // Here the resident was a head before, too, but no household is stored at all, so one is
  // created.
  expect((await updateRecordsAfterSave(archive, [], archive)).done).toEqual(['已新建家庭档案'])
  const family = { houseNum: 'H1', headCertNum: LI.certNumId, familyPhone: '137', familyMemberList: [LI, {}] }
  const uploadResult = {
    result: { data: { family } },
    sent: { id: 1, form: archive },
  } as unknown as MatchedResult
  // No archive row was stored in this test, so `finish` falls back to the ID number in the sent
  // form. It finds the household created above, which has no number yet, and fills that row
  // instead of adding a second.
  await archiveUpload.finish!([uploadResult], {})
  const [row] = await findModel<{ data: string }>('familyFile', 'true')
  expect(row).toMatchObject({ houseNum: 'H1', familyPhone: '137', uploadStatus: '已上传' })
  expect(parseRecord(row!.data)).toEqual(family)
})

it('finds the household that the server created under the former ID number of its head', async () => {
  await updateRecordsAfterSave(archive, [])
  // The server's household has the old ID number for both head and member. Only the archive number
  // N7 shows that this head is the resident.
  const formerIdentity = { certNumId: '110119197003150158', infoNum: 'N7' }
  const family = { houseNum: 'H1', headCertNum: formerIdentity.certNumId, familyMemberList: [formerIdentity] }
  const uploadResult = { result: { data: { family, infoNum: 'N7' } }, sent: { id: 1, form: archive } }
  await archiveUpload.finish!([uploadResult as unknown as MatchedResult], {})
  // The household keeps the corrected ID number and stays unsent, because the server still has the
  // former one.
  expect(await findModel('familyFile')).toMatchObject([
    { houseNum: 'H1', headCertNum: LI.certNumId, uploadStatus: '未上传' },
  ])
})

it('reports an update that fails after an archive is saved, and continues with the others', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await addModel('familyFile', { id: 1 })
  installTestPlatform()
  await openDatabase()
  // Only `followUp` is created on the new platform. The household step therefore fails for want of
  // its table, and the visit after it must still be created.
  await initTable('followUp')
  expect(await updateRecordsAfterSave(archive, ['hypertension'])).toEqual({
    done: ['已创建高血压随访'],
    failed: ['新建家庭档案 出错啦'],
  })
})
