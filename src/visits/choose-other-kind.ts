import { $toast } from '@/common/toast'
import { withLoadingMask } from '@/common/waiting'
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { findArchive, hasDisease } from '@/records/archive'
import { kindsWith, recordKinds } from '@/records/kinds'
import { getVisitRecordKind, type VisitKindName } from './kind'

/** The routine visits for other diseases, into which one of this kind can be turned. */
export const getOtherVisitKinds = (name: VisitKindName) =>
  kindsWith('table', 'disease', 'way')
    .map((one) => recordKinds[one])
    .filter(({ page, disease }) => findPage(page) && disease !== getVisitRecordKind(name).disease)

/**
 * Lets the doctor choose what a visit is turned into, among the kinds whose disease the resident has. `none` is said
 * when there are none.
 */
export async function askForOtherKind(
  name: VisitKindName,
  certNumId: string,
  none: string,
): Promise<ReturnType<typeof getOtherVisitKinds>[number] | undefined> {
  const found = await withLoadingMask('加载中...', () => findArchive(certNumId))
  if (!found) return void $toast('查找不到该居民信息')
  const { archive } = found
  if (!archive) return void $toast('数据解析失败')
  const offers = getOtherVisitKinds(name).filter(({ disease }) =>
    hasDisease(archive.basicInfoHistoryList, disease.code),
  )
  if (!offers.length) return void $toast(none)
  return offers[await platform.feedback.choose(offers.map((kind) => kind.name))]
}
