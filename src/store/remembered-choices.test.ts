/*
 * Logs in as one doctor, saves choices, and then logs in again, first as the same doctor and then
 * as another. The choices must outlast the first of these logins and be gone after the second. The
 * steps depend on their order, since each works on the storage that the previous one left.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import { getPasswordDigest, hashForUserList } from '@/api/credentials'
import { logIn } from '@/api/login'
import { initTable, openDatabase } from '@/database/connection'
import { loadCache, saveCache, saveSelectedGrid } from '@/lists/stored-filters'
import { platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { getDefaultDoctor } from '@/widgets/default-doctor'

it('starts forms and lists with the doctor’s last choices, but not with those of another doctor', async () => {
  installTestPlatform()
  setActivePinia(createPinia())
  await openDatabase()
  await initTable('system_config')
  const createLogin = (account: string) => ({ account, password: '1', passwordMd5: '' })
  // The entries are hashed from the same password that `createLogin` supplies, so that they fit
  // the logins below.
  const users = ['李国栋', '陈秀兰'].map((name) => ({
    account: name,
    password: hashForUserList(getPasswordDigest(createLogin(name))),
    doctorInfo: { name },
  }))
  platform.storage.set('userInfoList', JSON.stringify(users))

  await logIn(createLogin('李国栋'))
  saveSelectedGrid('43')
  saveCache({ uploadStatus: '未上传' }, 'highblood_follow_filters')
  platform.storage.set('kvotcmAssesDocInfo', { name: '王伟', doctorNo: '7' })
  // Reads the storage anew at each call. "0" and "" are the defaults that show when no choice is
  // stored.
  const loadChoices = () => ({
    ...loadCache({ uploadStatus: '0', divisionId: '' }, 'highblood_follow_filters'),
    doctor: getDefaultDoctor('kvotcmAssesDocInfo').name,
  })
  await logIn(createLogin('李国栋'))
  expect(loadChoices()).toEqual({ uploadStatus: '未上传', divisionId: '43', doctor: '王伟' })
  await logIn(createLogin('陈秀兰'))
  // Without a remembered doctor, the default is the one who has logged in.
  expect(loadChoices()).toEqual({ uploadStatus: '0', divisionId: '', doctor: '陈秀兰' })
})
