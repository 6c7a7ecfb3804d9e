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
  const id = await saveCheckup(record)
  await editRow('pushDatas', id, { statusName: '已上传' })
  expect(await saveCheckup({ ...record, residentName: '王秀兰' }, id)).toBe(id)
  expect(await findModel('pushDatas')).toMatchObject([{ residentName: '王秀兰', statusName: '未上传' }])
  await editRow('pushDatas', id, { is_deleted: 1 })
  await expect(saveCheckup(record, id)).rejects.toThrow('可能已被删除')
})
