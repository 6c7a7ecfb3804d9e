/** Opens the resident's special archive, or a new one. */
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { findModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { findSpecialArchive, type SpecialArchiveEntry } from '@/database/special-archives'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { ResidentIdentity } from '@/forms/use-resident-change'
import type { PageQuery } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { UserFacingError } from '@/records/user-facing-errors'
import { useAppStore } from '@/store/app'
import type { SpecialArchiveForm } from './form'

/** Also finds residents whose health archive was deleted, because they can still have a special archive. */
async function findResident(idNumber: string): Promise<FormRecord | undefined> {
  // Sorts profiles that aren't deleted first and only then by time. A valid profile from last year
  // therefore wins over a deleted one that was changed today.
  const [row] = await findModel<FormRecord>(
    'profile',
    `${buildResidentCondition()} ORDER BY ${notDeletedCondition()} DESC, lastTime DESC LIMIT 1`,
    [idNumber],
  )
  return row
}

async function createNewArchive(
  { blank, opening }: SpecialArchiveForm,
  residentIdentity: ResidentIdentity,
): Promise<FormRecord> {
  const { name = '', doctorNo = '' } = useAppStore().userInfo.doctorInfo ?? {}
  // The order matters: the opening values replace blanks, and the identity from the page's query
  // replaces both.
  const initialValues = { ...blank, ...opening({ name, doctorNo }), ...residentIdentity }
  if (!residentIdentity.certNumId) return initialValues
  const resident = await findResident(residentIdentity.certNumId)
  if (!resident) {
    // Keeps the name and number from the query, so the page still opens with them filled in.
    $toast('没有此人记录')
    return initialValues
  }
  // Takes only these three values, so that nothing else from the health archive gets into the
  // special archive.
  const { residentName, certNumId, infoNum } = resident
  return { ...initialValues, residentName, certNumId, infoNum }
}

function findStoredArchive({ kind }: SpecialArchiveForm, idNumber: string): SpecialArchiveEntry | undefined {
  try {
    // An empty ID number returns before the list is read, so a blank new archive can be opened
    // even if the list is damaged.
    return idNumber ? findSpecialArchive(recordKinds[kind].storedAs, idNumber) : undefined
  } catch (cause) {
    throw new UserFacingError('专档名单已损坏，无法打开', { cause })
  }
}

/** Returns false for a damaged list. The doctor is told when the archive is saved. */
export function hasSpecialArchive(archiveForm: SpecialArchiveForm, certNumId: string): boolean {
  try {
    // Uses the same lookup as opening, so an empty ID number gives false.
    return findStoredArchive(archiveForm, certNumId) !== undefined
  } catch {
    return false
  }
}

/** Opens the resident's existing archive, because saving a new one would overwrite it. */
export async function loadSpecialArchive(
  archiveForm: SpecialArchiveForm,
  query: PageQuery,
): Promise<OpenedRecord> {
  const residentIdentity = { residentName: toText(query.residentName), certNumId: toText(query.certNumId) }
  const storedArchive = findStoredArchive(archiveForm, residentIdentity.certNumId)
  // The stored values lie over the blank ones, so keys missing from an older entry still exist in
  // the form. Only a stored archive gets an `id`. A new one has none until it is saved.
  return storedArchive
    ? { record: { ...archiveForm.blank, ...storedArchive }, id: toText(storedArchive.certNumId) }
    : { record: await createNewArchive(archiveForm, residentIdentity) }
}
