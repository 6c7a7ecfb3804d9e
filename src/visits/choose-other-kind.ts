import { $toast } from '@/common/toast'
import { findPage } from '@/navigation/registry'
import { platform } from '@/platform'
import { findArchive, hasDisease } from '@/records/archive'
import type { VisitKind } from './kind'

type OtherKind = VisitKind['turnsInto'][number]

export const openKinds = ({ turnsInto }: Pick<VisitKind, 'turnsInto'>): OtherKind[] =>
  turnsInto.filter(({ page }) => findPage(page))

/**
 * Lets the doctor choose what a visit is turned into, among the kinds whose disease the resident has. `none` is said
 * when there are none.
 */
export async function chooseOtherKind(
  kind: Pick<VisitKind, 'turnsInto'>,
  certNumId: string,
  none: string,
): Promise<OtherKind | undefined> {
  const waiting = platform.feedback.wait('加载中...')
  const found = await findArchive(certNumId).finally(waiting.close)
  if (!found) return void $toast('查找不到该居民信息')
  const { archive } = found
  if (!archive) return void $toast('数据解析失败')
  const offers = openKinds(kind).filter(({ diseaseCode }) =>
    hasDisease(archive.basicInfoHistoryList, diseaseCode),
  )
  if (!offers.length) return void $toast(none)
  return offers[await platform.feedback.choose(offers.map(({ name }) => name))]
}
