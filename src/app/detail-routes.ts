/** How each kind of a resident's records is found, by the key of its menu entry. */
import type { DetailResolver, KindDetailResolver } from '@/navigation/way-to-record'
import { type KindsWithLoader, recordKinds } from '@/records/kinds'

interface WithWay {
  way: { key: string; find: () => Promise<KindDetailResolver> }
}
const kinds: KindsWithLoader<WithWay> = recordKinds

export const DETAIL_ROUTES: ReadonlyMap<string, DetailResolver> = new Map(
  Object.values(kinds).flatMap((kind) => {
    const { way } = kind
    return way ? [[way.key, async (resident) => (await way.find())(resident, kind)]] : []
  }),
)
