/** Finds residents by their archives on this device. */
import { normalizeIdNumber } from '@/common/id-card'
import { nameToLikePattern } from '@/common/text'
import { uniqueBy } from '@/common/values'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { platform } from '@/platform'
import { parseRecord } from '@/records/stored-record'

const ARCHIVE_COLUMNS = ['residentName', 'certNumId', 'infoNum', 'specPopClass', 'data'] as const

/** Missing values are empty texts. */
type ArchiveRow = Record<(typeof ARCHIVE_COLUMNS)[number], string>

export interface Resident extends ArchiveRow {
  sex: string
}

const SUGGESTION_LIMIT = 20

/**
 * Keeps the newest archive of each ID number, and all archives without one, because they belong to different residents.
 */
const omitOlderArchives = (rows: ArchiveRow[]): ArchiveRow[] =>
  uniqueBy(rows, (row) => normalizeIdNumber(row.certNumId) || row)

/**
 * Finds archives by a condition in which ?1 is the text and ?3 its LIKE pattern. Selects the row IDs first, because
 * reading `data` with its photos is slow.
 */
async function findArchives(condition: string, text: string): Promise<Resident[]> {
  const rows = await sqlModel<ArchiveRow>(
    `SELECT ${ARCHIVE_COLUMNS.map((column) => `COALESCE(${column}, '') AS ${column}`)} FROM profile WHERE id IN (
       SELECT id FROM profile WHERE ${notDeletedCondition()} AND (${condition})
       ORDER BY lastTime DESC LIMIT ?2
     ) ORDER BY lastTime DESC`,
    [text, SUGGESTION_LIMIT, nameToLikePattern(text)],
  )
  return omitOlderArchives(rows).map((row) => ({ ...row, sex: String(parseRecord(row.data)?.sex ?? '') }))
}

/** Finds residents whose name or ID number contains the text, the last changed archive first. */
export const searchResidents = (text: string): Promise<Resident[]> =>
  findArchives(
    `residentName LIKE '%' || ?3 || '%' ESCAPE '\\' OR instr(upper(certNumId), upper(?1))`,
    text.trim(),
  )

/** Whitespace and full stops that may surround a stored name. */
const TRIMMED_CHARACTERS_SQL = 'char(9, 10, 13, 32, 160, 12288, 12290, 65377)'

/** Finds residents whose name or ID number equals the text. */
export const findResidentsExactly = (text: string): Promise<Resident[]> =>
  findArchives(
    `trim(residentName, ${TRIMMED_CHARACTERS_SQL}) LIKE ?3 ESCAPE '\\' OR upper(certNumId) = upper(?1)`,
    text.trim(),
  )

/**
 * Finds the resident that a typed text stands for, and asks the doctor if several match. Returns the text if there is
 * none, and undefined if the doctor doesn't decide. Doesn't ask if the text is no longer current.
 */
export async function identifyResident(
  text: string,
  isCurrent = () => true,
): Promise<Resident | string | undefined> {
  const trimmedText = text.trim()
  if (!trimmedText) return text
  const residents = await findResidentsExactly(trimmedText).catch((error) => {
    console.error('查找居民失败', error)
    return []
  })
  if (residents.length < 2 || !isCurrent()) return residents[0] ?? text
  const position = await platform.feedback.choose(
    residents.map(({ residentName, certNumId }) => `${residentName} ${certNumId}`),
    `有${residents.length}位居民叫“${trimmedText}”，请选择`,
  )
  return residents[position]
}
