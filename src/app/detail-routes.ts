/** Maps the `routeKey` of a menu entry to the function that finds the resident's record. */
import type { DetailResolver, KindDetailResolver } from '@/navigation/detail-resolver'
import { type KindsWithLoader, recordKinds } from '@/records/kinds'

interface ResolverLoader {
  way: { key: string; find: () => Promise<KindDetailResolver> }
}
const kindsWithResolver: KindsWithLoader<ResolverLoader> = recordKinds

export const DETAIL_ROUTES: ReadonlyMap<string, DetailResolver> = new Map(
  Object.values(kindsWithResolver).flatMap((kind) => {
    const { way } = kind
    return way ? [[way.key, async (resident) => (await way.find())(resident, kind)]] : []
  }),
)
