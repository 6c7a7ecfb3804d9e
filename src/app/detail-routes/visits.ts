import { hasDisease } from '@/common/completeness'
import { loadProfile, rowOf } from './rows'
import type { DetailResolver } from './types'

interface VisitRoute {
  table: 'followUp' | 'commonFollowUp'
  /** The kind of visit, in the table that holds several. */
  type?: number
  page: string
  name: string
  /** The archive has to list this disease before a first visit is recorded. */
  diseaseCode?: string
  queryError: string
  noProfile: string
}

/** The resident's latest visit of a kind, else a new one for the resident. */
export const visitRoute =
  ({ table, type, page, name, diseaseCode, queryError, noProfile }: VisitRoute): DetailResolver =>
  async ({ certNum }) => {
    const kind = type === undefined ? {} : { and: 'type = ?', values: [type] }
    try {
      const latest = await rowOf(table, certNum, { ...kind, order: 'followupDate DESC' })
      if (latest) return { url: page, params: { mode: 'info', type: 'edit', id: latest.id } }
    } catch (error) {
      console.error(queryError, error)
      return { error: queryError }
    }
    try {
      const archive = await loadProfile(certNum)
      if (!archive) return { error: noProfile }
      if (diseaseCode && !hasDisease(archive.basicInfoHistoryList, diseaseCode)) {
        return { error: `该居民没有${name}` }
      }
      const { residentName, certNumId } = archive
      return {
        url: page,
        params: { mode: 'info', type: 'switch', data: { residentName, certNumId } },
        notice: `暂无${name}随访，跳转到新增页面`,
      }
    } catch (error) {
      console.error('查询个人档案失败', error)
      return { error: '查询个人档案失败' }
    }
  }
