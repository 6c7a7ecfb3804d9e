/** How each kind of a resident's records is found, by the route key of its menu entry. */
import { navigationState } from '@/navigation/shared-state'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { familyRoute } from './family'
import { rowOf } from './row-of'
import { specialArchiveRoute } from './special-archives'
import type { DetailResolver } from './types'
import { visitRoute } from './visits'

const profileArchiveRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await rowOf('profile', certNum)
    if (!profile) return { error: '暂无数据' }
    const params = { mode: 'info', type: 'edit', id: profile.id, item: profile.data }
    return { url: recordKinds.profile.page, params }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '暂无数据' }
  }
}

const personSignRoute: DetailResolver = async ({ certNum }) => {
  const url = recordKinds.contract.page
  try {
    const [profile, contract] = await Promise.all([
      rowOf('profile', certNum),
      rowOf('personSign', certNum, { order: 'lastTime DESC, id DESC' }),
    ])
    if (!profile) return { error: '无个人档案，请先建个人档案' }
    if (contract) return { url, params: { type: 'create', id: contract.id } }
    const { residentName, specPopClass } = profile
    return { url, params: { type: 'create1', certNumId: certNum, residentName, specPopClass } }
  } catch (error) {
    console.error('查询个人签约失败', error)
    return { error: '跳转出错了' }
  }
}

const tijianRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await rowOf('profile', certNum)
    if (!profile) return { error: '暂无个人档案数据' }
    const { certNumId, residentName } = profile
    navigationState.navData = { type: 'profile', data: { certNumId, residentName } }
    return { url: recordKinds.checkup.page, params: { type: 'nav' } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '获取个人档案失败' }
  }
}

const tcmDietaryRoute: DetailResolver = async ({ certNum }) => ({
  url: recordKinds.dietary.page,
  params: { mode: 'info', type: 'create', certNumId: certNum },
})

const noArchiveForDisease = { queryError: '查询随访记录失败', noProfile: '暂无个人档案,无法转换随访' }

const resolvers: Partial<Record<RecordKindName, DetailResolver>> = {
  profile: profileArchiveRoute,
  hypertension: visitRoute('hypertension', { name: '高血压', ...noArchiveForDisease }),
  diabetes: visitRoute('diabetes', { name: '糖尿病', ...noArchiveForDisease }),
  copd: visitRoute('copd', { name: '慢阻肺', ...noArchiveForDisease }),
  general: visitRoute('general', {
    name: '一般人群',
    queryError: '一般人群随访查询失败',
    noProfile: '暂无个人档案,无法随访',
  }),
  hypertensionArchive: specialArchiveRoute('hypertensionArchive'),
  diabetesArchive: specialArchiveRoute('diabetesArchive'),
  copdArchive: specialArchiveRoute('copdArchive'),
  household: familyRoute(0),
  householdContract: familyRoute(2),
  contract: personSignRoute,
  checkup: tijianRoute,
  dietary: tcmDietaryRoute,
}

export const DETAIL_ROUTES: ReadonlyMap<string, DetailResolver> = new Map(
  Object.entries(resolvers).map(([name, resolver]) => {
    const { routeKey = name }: RecordKind = recordKinds[name as RecordKindName]
    return [routeKey, resolver]
  }),
)
