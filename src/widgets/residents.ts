/** Finds residents by their archives on this device. */
import { normalizeIdNumber } from '@/common/id-card'
import { nameToLikePattern } from '@/common/text'
import { uniqueBy } from '@/common/values'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { platform } from '@/platform'
import { parseRecord } from '@/records/stored'

const COLUMNS = ['residentName', 'certNumId', 'infoNum', 'specPopClass', 'data'] as const

/** Empty texts stand for what the archive lacks. */
type ArchiveRow = Record<(typeof COLUMNS)[number], string>

export interface Resident extends ArchiveRow {
  sex: string
}

const MOST_SUGGESTIONS = 20

/** Of archives with the same ID number the newest counts. Those without one are different people. */
const onePerIdNumber = (rows: ArchiveRow[]): ArchiveRow[] =>
  uniqueBy(rows, (row) => normalizeIdNumber(row.certNumId) || row)

/** The archives themselves, which may hold photographs, are read only for the rows that are answered. */
async function readArchives(condition: string, text: string): Promise<Resident[]> {
  const rows = await sqlModel<ArchiveRow>(
    `SELECT ${COLUMNS.map((column) => `COALESCE(${column}, '') AS ${column}`)} FROM profile WHERE id IN (
       SELECT id FROM profile WHERE ${notDeletedCondition()} AND (${condition})
       ORDER BY lastTime DESC LIMIT ?2
     ) ORDER BY lastTime DESC`,
    [text, MOST_SUGGESTIONS, nameToLikePattern(text)],
  )
  return onePerIdNumber(rows).map((row) => ({ ...row, sex: String(parseRecord(row.data)?.sex ?? '') }))
}

/** Those whose name or ID number contains the text, the one that changed last first. */
export const searchResidents = (text: string): Promise<Resident[]> =>
  readArchives(
    `residentName LIKE '%' || ?3 || '%' ESCAPE '\\' OR instr(upper(certNumId), upper(?1))`,
    text.trim(),
  )

/** Blanks, and the end of a sentence: they may stand around a stored name. */
const AROUND = 'char(9, 10, 13, 32, 160, 12288, 12290, 65377)'

/** Those whose name or ID number is exactly this. */
export const findResidentsExactly = (text: string): Promise<Resident[]> =>
  readArchives(
    `trim(residentName, ${AROUND}) LIKE ?3 ESCAPE '\\' OR upper(certNumId) = upper(?1)`,
    text.trim(),
  )

/**
 * Finds out whom a text means that was typed and not chosen, and asks when several residents bear the name. Answers
 * the text when it names nobody, and nothing when the doctor doesn't decide. Nobody is asked about a text that is out of
 * date by then.
 */
export async function identifyResident(
  text: string,
  isMeant = () => true,
): Promise<Resident | string | undefined> {
  const name = text.trim()
  if (!name) return text
  const residents = await findResidentsExactly(name).catch((error) => {
    console.error('查找居民失败', error)
    return []
  })
  if (residents.length < 2 || !isMeant()) return residents[0] ?? text
  const choice = await platform.feedback.choose(
    residents.map(({ residentName, certNumId }) => `${residentName} ${certNumId}`),
    `有${residents.length}位居民叫“${name}”，请选择`,
  )
  return residents[choice]
}
