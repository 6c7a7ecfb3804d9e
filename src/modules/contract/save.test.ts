import { expect, it } from 'vitest'
import { setCachedConfig } from '@/config/cache'
import { addModel, editRow, findModel, initTable, openDatabase } from '@/database/connection'
import { installTestPlatform } from '@/platform/testing'
import { parseRecord } from '@/records/stored'
import { openContract } from './open'
import { saveContract } from './save'

it('keeps the number that an upload gave the contract while its page was open', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  const form = { residentName: '李秀英', certNumId: '11011919480315012X', validTerm: '1', id: '', no: '' }
  const { id } = await saveContract({ read: form, shown: form, now: form })
  const sent = { ...form, id: '1234567890123456789', no: 'GR1' }
  await editRow('personSign', id, { uploadStatus: '已上传', data: JSON.stringify(sent) })

  const corrected = { id, read: form, shown: form, now: { ...form, validTerm: '3' } }
  await saveContract(corrected)
  const [row] = await findModel<{ data: string; uploadStatus: string }>('personSign', 'id = ?', [id])
  expect(row?.uploadStatus).toBe('未上传')
  expect(parseRecord(row!.data)).toMatchObject({ id: sent.id, no: 'GR1', validTerm: 3 })

  await addModel('personSign', { id: 7, is_deleted: 1, data: '{}' })
  await expect(saveContract({ ...corrected, id: 7 })).rejects.toThrow('已不存在')
})

it('files a new contract where the resident lives by now, and leaves a stored one where it is', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  const certNumId = '11011919480315012X'
  await addModel('profile', { certNumId, divisionId: 'new' })
  await addModel('personSign', { id: 7, certNumId, data: '{"divisionId":"old"}' })
  const form = { certNumId, divisionId: 'old' }
  const saved = [undefined, 7].map((id) =>
    saveContract({ id, read: form, shown: form, now: { ...form, phone: '139' } }),
  )
  expect((await Promise.all(saved)).map(({ record }) => record.divisionId)).toEqual(['new', 'old'])
})

it('begins a new contract with what the resident is offered now', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  const services = (popClass: string, serNo: string) => ({
    ...{ popClass, popClassName: '' },
    hdoctorSerItemList: [{ serNo, servItemName: `服务${serNo}` }],
  })
  setCachedConfig('serviceData', { ccspList: [services('03', '3'), services('05', '5')] })
  const certNumId = '11011919480315012X'
  const last = { certNumId, serverPackage: '3', signaTime: '2025-06-01', phone: '0531', mobilePhone: '138' }
  await addModel('personSign', { id: 7, data: JSON.stringify(last) })
  const open = async () => (await openContract({ type: 'create', id: 7 })).record
  expect(await open()).toMatchObject({ serverPackage: '3', mobilePhone: '138' })
  const archive = { certNumId, specPopClass: '05', data: '{"phoneNum":"139"}' }
  await addModel('profile', { ...archive, lastTime: Date.parse('2025-06-02') })
  expect(await open()).toMatchObject({ serverPackage: '5', phone: '0531', mobilePhone: '139' })
  // The resident has told a new one when signing, and the archive still has the old one.
  const before = { certNumId, signaTime: '2024-06-01', mobilePhone: '139' }
  await addModel('personSign', { id: 6, certNumId, data: JSON.stringify(before) })
  expect(await open()).toMatchObject({ mobilePhone: '138' })
})

it('begins a new contract without the end of the last one, and leaves that as it is', async () => {
  installTestPlatform()
  await openDatabase()
  for (const table of ['personSign', 'profile']) await initTable(table)
  setCachedConfig('doctorList', [{ doctorNo: 'D2', name: '陈秀兰' }])
  const kept = { contractorId: 'C1', signingTeamNo: 'T1', partybName: '李秀英' }
  const doctor = { contractDocId: 'D1', contractDoc: '周明慧', assesDocName: '周明慧' }
  const end = { isTerminContract: 'y', signingStatus: '3', terminReason: '1', logeTime: '2025-01-05' }
  const blank = Object.fromEntries(Object.keys({ ...doctor, ...end }).map((key) => [key, '']))
  await addModel('personSign', { id: 7, data: JSON.stringify({ ...kept, ...doctor, ...end }) })
  const open = async (type: string) => (await openContract({ type, id: 7 })).record
  expect(await open('create')).toMatchObject({ ...kept, ...blank })
  expect(await open('edit')).toMatchObject({ ...kept, ...doctor, ...end })
})
