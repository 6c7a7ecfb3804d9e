import { withLoadingMask } from '@/common/loading-mask'
import { toText } from '@/common/values'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { confirmAndDeleteRecords, getDeletionQuestion } from '@/lists/delete-records'
import type { PagedRows, Pagination } from '@/lists/types'
import { recordKinds } from '@/records/kinds'
import { defaultVisitFilters } from '@/visits/list/filters'
import { readVisits, type VisitRow } from '@/visits/list/read-visits'

const { table } = recordKinds.general

const sameResidentCondition = buildResidentCondition(`${table}.certNumId`, 'profile.certNumId')

/** `hasProfile` is also set for deleted archives, because the server still has them. */
const EXTRA_COLUMNS = [
  'flupClass',
  'followupType',
  `EXISTS (SELECT 1 FROM profile WHERE ${sameResidentCondition}) AS hasProfile`,
  `(SELECT profile.residentName FROM profile WHERE ${sameResidentCondition} AND profile.residentName <> ''
    ORDER BY profile.residentName = ${table}.residentName DESC, profile.lastTime DESC LIMIT 1) AS archiveName`,
]

interface ExtraColumns {
  flupClass: string | null
  followupType: string | null
  hasProfile: 0 | 1
  archiveName: string | null
}

export type GeneralRow = VisitRow & ExtraColumns

/** Leaves out the grid, because this list has no filter for it. */
const { divisionId, ...generalFilters } = defaultVisitFilters
export const defaultGeneralFilters = generalFilters

/** Takes the resident's name from the archive if possible. The form's values take precedence over the columns. */
export async function readGeneralVisits(
  filters: typeof generalFilters,
  page: Pagination,
): Promise<PagedRows<GeneralRow>> {
  const { rows, ...counts } = await readVisits<ExtraColumns>(
    recordKinds.general,
    { divisionId, ...filters },
    page,
    {
      columns: EXTRA_COLUMNS,
      formFields: ['residentName', 'flupClass', 'followupType'],
    },
  )
  const displayedRows = rows.map((row) => ({
    ...row,
    residentName: row.archiveName || toText(row.form.residentName) || row.residentName,
    flupClass: toText(row.form.flupClass) || row.flupClass,
    followupType: toText(row.form.followupType) || row.followupType,
  }))
  return { rows: displayedRows, ...counts }
}

/** Deletes all the resident's general-population visits, or only this one if it has no ID number. */
export async function confirmAndDeleteVisits(row: GeneralRow): Promise<void> {
  const { certNumId } = row
  const condition = `${buildResidentCondition()} AND ${notDeletedCondition()}`
  const findResidentVisits = () =>
    sqlModel<{ id: number }>(`SELECT id FROM ${table} WHERE ${condition}`, [certNumId])
  const visits = certNumId ? await withLoadingMask('加载中...', findResidentVisits) : []
  const question = getDeletionQuestion(row, '的一般人群随访记录')
  const countNote = visits.length > 1 ? `\n该居民的 ${visits.length} 条随访将一并删除` : ''
  const ids = visits.length ? visits.map(({ id }) => id) : [row.id]
  await confirmAndDeleteRecords({ table, row, question: question + countNote, ids })
}
