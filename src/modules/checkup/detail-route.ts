/*
 * Turns a certificate number into the address of the check-up page. The resident found goes into
 * `navigationState`, not into the URL, and failures come back as an `error` text instead of being
 * thrown.
 */
import type { DetailResolver } from '@/navigation/detail-resolver'
import { navigationState } from '@/navigation/shared-state'
import { findArchive } from '@/records/archive'
import { recordKinds } from '@/records/kinds'

export const checkupRoute: DetailResolver = async ({ certNum }) => {
  try {
    const archive = await findArchive(certNum)
    if (!archive) return { error: '暂无个人档案数据' }
    const { certNumId, residentName } = archive
    navigationState.navData = { type: 'profile', data: { certNumId, residentName } }
    return { url: recordKinds.checkup.page, params: { type: 'nav' } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '获取个人档案失败' }
  }
}
