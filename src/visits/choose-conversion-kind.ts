import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { findArchive, hasDisease } from '@/records/archive'
import { getKindNamesWith, recordKinds } from '@/records/kinds'
import { getVisitRecordKind, type VisitKindName } from './kind'

/** Returns the kinds into which a visit of this kind can be converted: the routine visits for other diseases. */
export const getConversionKinds = (name: VisitKindName) =>
  getKindNamesWith('table', 'disease', 'way')
    .map((kindName) => recordKinds[kindName])
    .filter(({ page, disease }) => findPage(page) && disease !== getVisitRecordKind(name).disease)

/**
 * Asks into which kind a visit is to be converted, among the diseases that the resident has. Shows `noKindMessage` if
 * there is none.
 */
export async function askForConversionKind(
  name: VisitKindName,
  certNumId: string,
  noKindMessage: string,
): Promise<ReturnType<typeof getConversionKinds>[number] | undefined> {
  const archiveRow = await withLoadingMask('加载中...', () => findArchive(certNumId))
  if (!archiveRow) return void $toast('查找不到该居民信息')
  const { archive } = archiveRow
  if (!archive) return void $toast('数据解析失败')
  const conversionKinds = getConversionKinds(name).filter(({ disease }) =>
    hasDisease(archive.basicInfoHistoryList, disease.code),
  )
  if (!conversionKinds.length) return void $toast(noKindMessage)
  return conversionKinds[await platform.feedback.choose(conversionKinds.map((kind) => kind.name))]
}
