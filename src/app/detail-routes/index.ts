/** How each kind of a resident's records is found, by the route key of its menu entry. */
import { navigationState } from '@/navigation/shared-state'
import { familyRoute } from './family'
import { rowOf } from './rows'
import { specialArchiveRoute } from './special-archives'
import type { DetailResolver } from './types'
import { visitRoute } from './visits'

const forms = '/pages/demo/fang'

const chronicVisit = (type: number, page: string, name: string, diseaseCode: string) =>
  visitRoute({
    table: 'followUp',
    type,
    page: `${forms}/${page}`,
    name,
    diseaseCode,
    queryError: '查询随访记录失败',
    noProfile: '暂无个人档案,无法转换随访',
  })

const profileArchiveRoute: DetailResolver = async ({ certNum }) => {
  try {
    const profile = await rowOf('profile', certNum)
    if (!profile) return { error: '暂无数据' }
    const params = { mode: 'info', type: 'edit', id: profile.id, item: profile.data }
    return { url: '/pages/demo/info/index', params }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '暂无数据' }
  }
}

const personSignRoute: DetailResolver = async ({ certNum }) => {
  const url = `${forms}/personSign`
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
    return { url: '/pages/demo/kvo/index', params: { type: 'nav' } }
  } catch (error) {
    console.error('查询个人档案失败', error)
    return { error: '获取个人档案失败' }
  }
}

const tcmDietaryRoute: DetailResolver = async ({ certNum }) => ({
  url: '/pages/demo/dietary/tcm-dietary-form',
  params: { mode: 'info', type: 'create', certNumId: certNum },
})

export const DETAIL_ROUTES: ReadonlyMap<string, DetailResolver> = new Map([
  ['profile', profileArchiveRoute],
  ['hypertension-followup', chronicVisit(1, 'heightVisit', '高血压', '0202')],
  ['diabetes-followup', chronicVisit(2, 'diabetesVisit', '糖尿病', '0203')],
  ['copd-followup', chronicVisit(4, 'copdVisit', '慢阻肺', '0204')],
  [
    'common-followup',
    visitRoute({
      table: 'commonFollowUp',
      page: `${forms}/commonVisit`,
      name: '一般人群',
      queryError: '一般人群随访查询失败',
      noProfile: '暂无个人档案,无法随访',
    }),
  ],
  ['hypertension-archive', specialArchiveRoute('gxyMindList', `${forms}/heightDiagnose`)],
  ['diabetes-archive', specialArchiveRoute('tnbMindList', `${forms}/diabetesDiagnose`)],
  ['copd-archive', specialArchiveRoute('copdMindList', `${forms}/copdDiagnose`)],
  ['family-file', familyRoute(0)],
  ['family-sign', familyRoute(2)],
  ['person-sign', personSignRoute],
  ['tijian', tijianRoute],
  ['tcm-dietary', tcmDietaryRoute],
])
