import { $toast } from '@/common/toast'
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { findArchive, hasDisease } from '@/records/archive'
import { recordKinds } from '@/records/kinds'
import type { DiseaseVisit } from './kind'

/** Those that have a page. */
export const openKinds = (names: readonly DiseaseVisit[]) =>
  names.map((name) => recordKinds[name]).filter(({ page }) => findPage(page))

/**
 * Lets the doctor choose what a visit is turned into, among the kinds whose disease the resident has. `none` is said
 * when there are none.
 */
export async function chooseOtherKind(
  names: readonly DiseaseVisit[],
  certNumId: string,
  none: string,
): Promise<ReturnType<typeof openKinds>[number] | undefined> {
  const waiting = platform.feedback.wait('加载中...')
  const found = await findArchive(certNumId).finally(waiting.close)
  if (!found) return void $toast('查找不到该居民信息')
  const { archive } = found
  if (!archive) return void $toast('数据解析失败')
  const offers = openKinds(names).filter(({ disease }) =>
    hasDisease(archive.basicInfoHistoryList, disease.code),
  )
  if (!offers.length) return void $toast(none)
  return offers[await platform.feedback.choose(offers.map(({ name }) => name))]
}
