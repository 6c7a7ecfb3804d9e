/*
 * Tests saving and copying contracts against a test database. Each test installs the platform,
 * opens the database and creates both tables before it adds rows, because saving and copying also
 * look for the resident's archive in `profile`. The first two tests check what saveContract keeps
 * from a stored row or takes from the archive. The last two check which values openContract
 * carries into a copy.
 */
import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { parseRecord } from '@/records/stored-record'
import { openContract } from './open'
import { saveContract } from './save'

it('keeps the contract number from an upload that finished while the contract’s page was open', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  const form = { residentName: '李秀英', certNumId: '11011919480315012X', validTerm: '1', id: '', no: '' }
  const { id } = await saveContract({ read: form, shown: form, now: form })
  const uploadedForm = { ...form, id: '1234567890123456789', no: 'GR1' }
  // Imitates an upload that finishes while the page is open: the row gets the server's id and
  // number, but the page still holds the form it read before.
  await editRow('personSign', id, { uploadStatus: '已上传', data: JSON.stringify(uploadedForm) })

  // `read` and `now` both have an empty `id` and `no`, so the page didn't change them. The merge
  // must therefore take them from the row, while the new term comes from the page.
  const correction = { id, read: form, shown: form, now: { ...form, validTerm: '3' } }
  await saveContract(correction)
  const [row] = await findModel<{ data: string; uploadStatus: string }>('personSign', 'id = ?', [id])
  // The correction isn't on the server yet, so the row must count as not uploaded again.
  expect(row?.uploadStatus).toBe('未上传')
  // The term is a number here because addDerivedValues converts '3' before the row is stored.
  expect(parseRecord(row!.data)).toMatchObject({ id: uploadedForm.id, no: 'GR1', validTerm: 3 })

  await addModel('personSign', { id: 7, is_deleted: 1, data: '{}' })
  // Saving to a deleted row must fail, so that the doctor doesn't take the correction as stored.
  await expect(saveContract({ ...correction, id: 7 })).rejects.toThrow('已不存在')
})

it('stores a new contract with the resident’s current grid, but keeps the grid of a stored one', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  const certNumId = '11011919480315012X'
  await addModel('profile', { certNumId, divisionId: 'new' })
  await addModel('personSign', { id: 7, certNumId, data: '{"divisionId":"old"}' })
  const form = { certNumId, divisionId: 'old' }
  // The same form is saved once without an id and once as row 7. For the new contract the
  // archive's grid 'new' wins over the form's 'old'; for the stored one the form's grid comes
  // first.
  const saves = [undefined, 7].map((id) =>
    saveContract({ id, read: form, shown: form, now: { ...form, phone: '139' } }),
  )
  expect((await Promise.all(saves)).map(({ record }) => record.divisionId)).toEqual(['new', 'old'])
})

it('copies the last contract, and updates its services and telephone numbers', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  const createPackage = (popClass: string, serNo: string) => ({
    ...{ popClass, popClassName: '' },
    hdoctorSerItemList: [{ serNo, servItemName: `服务${serNo}` }],
  })
  // Class 03 offers service 3 and class 05 offers service 5, so the selected service shows which
  // classes the copy used.
  setCachedConfig('serviceData', { ccspList: [createPackage('03', '3'), createPackage('05', '5')] })
  const certNumId = '11011919480315012X'
  const lastContract = {
    certNumId,
    serverPackage: '3',
    signaTime: '2025-06-01',
    phone: '0531',
    mobilePhone: '138',
  }
  await addModel('personSign', { id: 7, data: JSON.stringify(lastContract) })
  const openCopy = async () => (await openContract({ type: 'create', id: 7 })).record
  // There is no archive yet and the contract has no classes. No services are offered then, so the
  // copy keeps '3'.
  expect(await openCopy()).toMatchObject({ serverPackage: '3', mobilePhone: '138' })
  const archive = { certNumId, specPopClass: '05', data: '{"phoneNum":"139"}' }
  // The archive was saved a day after the signing, so its telephone number counts as newer than
  // the contract's.
  await addModel('profile', { ...archive, lastTime: Date.parse('2025-06-02') })
  // Class 05 from the archive replaces service 3 with 5. The number to replace is '138', the
  // mobile one, so '139' goes to `mobilePhone`, and the different `phone` stays.
  expect(await openCopy()).toMatchObject({ serverPackage: '5', phone: '0531', mobilePhone: '139' })
  // The resident gave a new number at the last signing. The archive still has the old one.
  const earlierContract = { certNumId, signaTime: '2024-06-01', mobilePhone: '139' }
  // An earlier contract already had '139', so the archive's number is older than the '138' given
  // later, despite the archive's later save time.
  await addModel('personSign', { id: 6, certNumId, data: JSON.stringify(earlierContract) })
  expect(await openCopy()).toMatchObject({ mobilePhone: '138' })
})

it('copies the last contract without its termination and its former doctor', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  // The list has D2 but not D1, so the doctor of the stored contract is no longer available.
  setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
  const copiedValues = { contractorId: 'C1', signingTeamNo: 'T1', partybName: '李秀英' }
  const doctor = { contractDocId: 'D1', contractDoc: '周明慧', assesDocName: '周明慧' }
  const terminationValues = {
    isTerminContract: 'y',
    signingStatus: '3',
    terminReason: '1',
    logeTime: '2025-01-05',
  }
  // Expects an empty text under the keys of the doctor and the termination, while the contractor,
  // team and party B must be copied.
  const blankValues = Object.fromEntries(
    Object.keys({ ...doctor, ...terminationValues }).map((key) => [key, '']),
  )
  await addModel('personSign', {
    id: 7,
    data: JSON.stringify({ ...copiedValues, ...doctor, ...terminationValues }),
  })
  const openRecord = async (type: string) => (await openContract({ type, id: 7 })).record
  expect(await openRecord('create')).toMatchObject({ ...copiedValues, ...blankValues })
  // The same row opened for editing keeps everything, because its doctor and termination belong to
  // that contract.
  expect(await openRecord('edit')).toMatchObject({ ...copiedValues, ...doctor, ...terminationValues })
})
