import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it } from 'vitest'
import { editRow, findModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { installTestPlatform } from '@/platform/testing'
import { newCheckup } from './open'
import { saveCheckup } from './save'

beforeEach(async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await prepareDatabase()
})

it('saves a check-up again in its place, but not one that was deleted meanwhile', async () => {
  const record = { ...newCheckup(), residentName: '王秀英' }
  const versions = { read: record, shown: record, now: record }
  const { id } = await saveCheckup(versions)
  await editRow('pushDatas', id, { statusName: '已上传' })
  const renamed = { ...versions, id, now: { ...record, residentName: '王秀兰' } }
  expect(await saveCheckup(renamed)).toMatchObject({ id })
  expect(await findModel('pushDatas')).toMatchObject([{ residentName: '王秀兰', statusName: '未上传' }])
  await editRow('pushDatas', id, { is_deleted: 1 })
  await expect(saveCheckup(renamed)).rejects.toThrow('可能已被删除')
})
