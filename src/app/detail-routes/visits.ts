/*
 * Opens the latest visit for editing, or else lets the resident's archive decide whether a new one
 * may be started.
 */
import { findArchive, hasDisease } from '@/records/archive'
import { type RecordKind, type RecordKindName, recordKinds } from '@/records/kinds'
import { rowOf } from './row-of'
import type { DetailResolver } from './types'

interface VisitTexts {
  /** What the visit is called in the messages. */
  name: string
  /**
   * Both logged and shown to the doctor.
   */
  queryError: string
  noProfile: string
}

/** The resident's latest visit of a kind, else a new one for the resident. */
export const visitRoute =
  (
    kindName: Extract<RecordKindName, 'hypertension' | 'diabetes' | 'copd' | 'general'>,
    { name, queryError, noProfile }: VisitTexts,
  ): DetailResolver =>
  async ({ certNum }) => {
    const { table, type, page, disease }: RecordKind = recordKinds[kindName]
    // A kind without a `type` takes all visits of its table.
    const kind = type === undefined ? {} : { and: 'type = ?', values: [type] }
    try {
      const latest = await rowOf(table, certNum, { ...kind, order: 'followupDate DESC' })
      if (latest) return { url: page, params: { mode: 'info', type: 'edit', id: latest.id } }
    } catch (error) {
      console.error(queryError, error)
      // Stops here, because going on could offer a new visit although one exists.
      return { error: queryError }
    }
    try {
      const found = await findArchive(certNum)
      if (!found) return { error: noProfile }
      const { archive } = found
      // The row exists but its contents are missing, which is an error and not the same as having
      // no archive.
      if (!archive) return { error: '查询个人档案失败' }
      // A kind without a `disease` is open to each resident with an archive.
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
