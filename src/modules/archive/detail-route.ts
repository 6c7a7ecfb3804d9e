/*
 * Resolves a certificate number to its archive's edit page. No match and a failed lookup return
 * the same message; only the latter is logged.
 */
import type { DetailResolver } from '@/navigation/detail-resolver'
import { findArchive } from '@/records/archive'
import { recordKinds } from '@/records/kinds'

export const profileArchiveRoute: DetailResolver = async ({ certNum }) => {
  try {
    const archive = await findArchive(certNum)
    if (!archive) return { error: '暂无数据' }
    return { url: recordKinds.profile.page, params: { mode: 'info', type: 'edit', id: archive.id } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '暂无数据' }
  }
}
