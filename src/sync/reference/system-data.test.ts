/*
 * Checks that `saveSystemData` stores only doctors who can be selected.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import { getDoctorList } from '@/config/cache'
import { installTestPlatform } from '@/platform/testing'
import { saveSystemData } from './system-data'

it('ignores doctors without a number', async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await saveSystemData({
    doctorList: [{ name: '王芳' }, { doctorNo: '', name: '李强' }, { doctorNo: 7, name: '张伟' }],
  })
  const doctorsWithNumber = [{ doctorNo: 7, name: '张伟' }]
  expect(getDoctorList()).toEqual(doctorsWithNumber)
  // No doctor is left after filtering here, so the store isn't touched and the list of the first
  // call has to remain.
  await saveSystemData({ doctorList: [{ name: '王芳' }] })
  expect(getDoctorList()).toEqual(doctorsWithNumber)
})
