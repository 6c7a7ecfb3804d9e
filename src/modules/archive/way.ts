/*
 * Finds an archive by the resident's ID number and returns the page and parameters that open it,
 * or the same message whether none exists or the search fails.
 */
import type { DetailResolver } from '@/navigation/way-to-record'
import { findArchive } from '@/records/archive'
import { recordKinds } from '@/records/kinds'

export const profileArchiveRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await findArchive(certNum)
    if (!profile) return { error: '暂无数据' }
    return { url: recordKinds.profile.page, params: { mode: 'info', type: 'edit', id: profile.id } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '暂无数据' }
  }
}
