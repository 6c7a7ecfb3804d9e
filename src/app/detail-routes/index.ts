/** How each kind of a resident's records is found, by the route key of its menu entry. */
import { nextContract } from '@/contracts/next-contract'
import { navigationState } from '@/navigation/shared-state'
import { findArchive } from '@/records/archive'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { familyRoute } from './family'
import { specialArchiveRoute } from './special-archives'
import type { DetailResolver } from './types'
import { visitRoute } from './visits'

/**
 * A failed search looks to the doctor like a missing archive. Only the console tells the two
 * apart.
 */
const profileArchiveRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await findArchive(certNum)
    if (!profile) return { error: '暂无数据' }
    return { url: recordKinds.profile.page, params: { mode: 'info', type: 'edit', id: profile.id } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '暂无数据' }
  }
}

/**
 * A contract needs an archive, because `nextContract` derives the form's parameters from it. It is
 * awaited inside the `try`, so its failure ends in the same message as a failed search.
 */
const personSignRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await findArchive(certNum)
    if (!profile) return { error: '无个人档案，请先建个人档案' }
    return { url: recordKinds.contract.page, params: await nextContract(profile) }
  } catch (error) {
    console.error('查询个人签约失败', error)
    return { error: '跳转出错了' }
  }
}

/**
 * The page gets the resident through the shared navigation state, not through its parameters,
 * which only say `nav`.
 */
const tijianRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await findArchive(certNum)
    if (!profile) return { error: '暂无个人档案数据' }
    const { certNumId, residentName } = profile
    // Set before the answer is returned, so it is in place when the page opens. The next call
    // replaces it.
    navigationState.navData = { type: 'profile', data: { certNumId, residentName } }
    return { url: recordKinds.checkup.page, params: { type: 'nav' } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '获取个人档案失败' }
  }
}

/**
 * Looks nothing up, so it works without an archive and passes the number on as it is.
 */
const tcmDietaryRoute: DetailResolver = async ({ certNum }) => ({
  url: recordKinds.dietary.page,
  params: { mode: 'info', type: 'create', certNumId: certNum },
})

/**
 * Partial, because not each kind of record needs a menu entry. A kind that is absent here gets no
 * route.
 */
const resolvers: Partial<Record<RecordKindName, DetailResolver>> = {
  profile: profileArchiveRoute,
  hypertension: visitRoute('hypertension'),
  diabetes: visitRoute('diabetes'),
  copd: visitRoute('copd'),
  general: visitRoute('general'),
  hypertensionArchive: specialArchiveRoute('hypertensionArchive'),
  diabetesArchive: specialArchiveRoute('diabetesArchive'),
  copdArchive: specialArchiveRoute('copdArchive'),
  household: familyRoute(0),
  householdContract: familyRoute(2),
  contract: personSignRoute,
  checkup: tijianRoute,
  dietary: tcmDietaryRoute,
}

/**
 * If two kinds had the same key, the later one in `resolvers` would replace the earlier one.
 */
export const DETAIL_ROUTES: ReadonlyMap<string, DetailResolver> = new Map(
  Object.entries(resolvers).map(([name, resolver]) => {
    // A kind without a `routeKey` is found under its own name. The cast is needed because
    // `Object.entries` types the names as plain strings.
    const { routeKey = name }: RecordKind = recordKinds[name as RecordKindName]
    return [routeKey, resolver]
  }),
)
