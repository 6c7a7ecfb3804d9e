/*
 * Reads one page of constitution records for a list: the filter values become conditions that are
 * combined into one query, and renamed columns give each row general names such as result and
 * doctor.
 */
import type { TableRow } from '@/database/schema'
import { readPage } from '@/lists/query/page-query'
import type { PageWindow } from '@/lists/types'
import { ANY, allOf, hasUploadStatus, isNamed, isWithin } from '@/lists/usual-filters'
import { recordKinds } from '@/records/kinds'

const { table } = recordKinds.constitution

/**
 * Serves as both the select list and the source of the row type, so a column added here reaches
 * both. `as const` keeps the literal names that Pick needs.
 */
const COLUMNS = ['residentName', 'certNumId', 'barcodeNum', 'statusName', 'reason'] as const
export type ConstitutionRow = Pick<TableRow<typeof table>, (typeof COLUMNS)[number]> & {
  id: number
  examDate: string | null
  result: string | null
  doctor: string | null
}

const NO_DAYS: readonly string[] = []
export const constitutionFilters = { searchText: '', uploadStatus: ANY, examDateTamp: NO_DAYS }

export const readConstitutions = (
  { searchText, uploadStatus, examDateTamp }: typeof constitutionFilters,
  window: PageWindow,
) =>
  readPage<ConstitutionRow>(
    {
      table,
      conditions: allOf(
        isNamed(searchText),
        hasUploadStatus(table, uploadStatus),
        isWithin('examDateTamp', examDateTamp),
      ),
      columns: [
        'appId AS id',
        ...COLUMNS,
        'assesTime AS examDate',
        'bodyType AS result',
        'assesDoc AS doctor',
      ],
      order: ['appId'],
    },
    window,
  )
