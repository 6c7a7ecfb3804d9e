/** What the list of general-population visits shows of each, and what goes with one that is deleted. */
import { toText } from '@/common/values'
import { withLoadingMask } from '@/common/waiting'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { confirmAndDeleteRecords, getDeletionQuestion } from '@/lists/delete-records'
import type { PagedRows, Pagination } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import { defaultVisitFilters } from '@/visits/list/filters'
import { readVisits, type VisitRow } from '@/visits/list/read-visits'

const { table } = recordKinds.general

const sameResident = buildResidentCondition(`${table}.certNumId`, 'profile.certNumId')

/** A deleted archive counts, too: the server still has it. */
const COLUMNS = [
  'flupClass',
  'followupType',
  `EXISTS (SELECT 1 FROM profile WHERE ${sameResident}) AS hasProfile`,
  `(SELECT profile.residentName FROM profile WHERE ${sameResident} AND profile.residentName <> ''
    ORDER BY profile.residentName = ${table}.residentName DESC, profile.lastTime DESC LIMIT 1) AS archiveName`,
]

interface More {
  flupClass: string | null
  followupType: string | null
  hasProfile: 0 | 1
  archiveName: string | null
}

export type GeneralRow = VisitRow & More

/** The list has no grid. */
const { divisionId, ...filters } = defaultVisitFilters
export const defaultGeneralFilters = filters

/** What the form says goes before the columns, and the archive knows the resident's name best. */
export async function readGeneralVisits(
  asked: typeof filters,
  page: Pagination,
): Promise<PagedRows<GeneralRow>> {
  const { rows, ...counts } = await readVisits<More>(recordKinds.general, { divisionId, ...asked }, page, {
    columns: COLUMNS,
    formFields: ['residentName', 'flupClass', 'followupType'],
  })
  const named = rows.map((row) => ({
    ...row,
    residentName: row.archiveName || toText(row.form.residentName) || row.residentName,
    flupClass: toText(row.form.flupClass) || row.flupClass,
    followupType: toText(row.form.followupType) || row.followupType,
  }))
  return { rows: named, ...counts }
}

/** Takes the resident's other visits along. Without an ID number nobody's are looked for. */
export async function deleteVisits(row: GeneralRow): Promise<void> {
  const { certNumId } = row
  const condition = `${buildResidentCondition()} AND ${notDeletedCondition()}`
  const find = () => sqlModel<{ id: number }>(`SELECT id FROM ${table} WHERE ${condition}`, [certNumId])
  const visits = certNumId ? await withLoadingMask('加载中...', find) : []
  const question = getDeletionQuestion(row, '的一般人群随访记录')
  const more = visits.length > 1 ? `\n该居民的 ${visits.length} 条随访将一并删除` : ''
  const ids = visits.length ? visits.map(({ id }) => id) : [row.id]
  await confirmAndDeleteRecords({ table, row, question: question + more, ids })
}
