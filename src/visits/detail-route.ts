/*
 * Decides where a resident's visits of one kind open: at the latest visit, at a new form that
 * already holds the name and ID number, or at an error text. The archive is read only if the query
 * finds no visit. It must then exist and, for a kind with a disease, list that disease. Failures
 * are caught and returned as `error`, so callers must look at the result.
 */
import { buildTypeCondition } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { KindDetailResolver } from '@/navigation/detail-resolver'
import { findArchive, hasDisease } from '@/records/archive'

const ERROR_MESSAGES = {
  chronic: { queryError: '查询随访记录失败', noProfile: '暂无个人档案,无法转换随访' },
  general: { queryError: '一般人群随访查询失败', noProfile: '暂无个人档案,无法随访' },
}

/** Returns the route to the resident's latest visit of a kind, or to a new one if there is none. */
export const visitRoute: KindDetailResolver = async (
  { certNum },
  { table, type, page, disease, short: name },
) => {
  // A kind without `disease` gets the general texts and skips the disease check below.
  const { queryError, noProfile } = ERROR_MESSAGES[disease ? 'chronic' : 'general']
  try {
    const [latestVisit] = await sqlModel<{ id: number }>(
      `SELECT id FROM ${table} WHERE ${buildResidentCondition()} AND ${buildTypeCondition(type)} AND ${notDeletedCondition()}
       ORDER BY followupDate DESC LIMIT 1`,
      [certNum],
    )
    if (latestVisit) return { url: page, params: { mode: 'info', type: 'edit', id: latestVisit.id } }
  } catch (error) {
    console.error(queryError, error)
    return { error: queryError }
  }
  // Caught separately, so that a failure here isn't reported as a failed visit query.
  try {
    const archiveRow = await findArchive(certNum)
    if (!archiveRow) return { error: noProfile }
    const { archive } = archiveRow
    if (!archive) return { error: '查询个人档案失败' }
    if (disease && !hasDisease(archive.basicInfoHistoryList, disease.code)) {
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
