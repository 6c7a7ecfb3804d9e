/** What the page of a special archive begins with: the resident's archive, or a new one. */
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
import { UserFacingError } from '@/records/refusal'
import { useAppStore } from '@/store/app'
import type { SpecialArchiveForm } from './form'

/** Whoever has lost the health archive can still have this one. */
async function findResident(number: string): Promise<FormRecord | undefined> {
  const [row] = await findModel<FormRecord>(
    'profile',
    `${buildResidentCondition()} ORDER BY ${notDeletedCondition()} DESC, lastTime DESC LIMIT 1`,
    [number],
  )
  return row
}

async function newArchive(
  { blank, opening }: SpecialArchiveForm,
  person: ResidentIdentity,
): Promise<FormRecord> {
  const { name = '', doctorNo = '' } = useAppStore().userInfo.doctorInfo ?? {}
  const opened = { ...blank, ...opening({ name, doctorNo }), ...person }
  if (!person.certNumId) return opened
  const found = await findResident(person.certNumId)
  if (!found) {
    $toast('没有此人记录')
    return opened
  }
  const { residentName, certNumId, infoNum } = found
  return { ...opened, residentName, certNumId, infoNum }
}

function findKnown({ kind }: SpecialArchiveForm, number: string): SpecialArchiveEntry | undefined {
  try {
    return number ? findSpecialArchive(recordKinds[kind].storedAs, number) : undefined
  } catch (cause) {
    throw new UserFacingError('专档名单已损坏，无法打开', { cause })
  }
}

/** A list that can't be read says so when the archive is saved. */
export function hasSpecialArchive(archive: SpecialArchiveForm, certNumId: string): boolean {
  try {
    return findKnown(archive, certNumId) !== undefined
  } catch {
    return false
  }
}

/** A second one for the resident would take the place of the first. */
export async function loadSpecialArchive(
  archive: SpecialArchiveForm,
  query: PageQuery,
): Promise<OpenedRecord> {
  const person = { residentName: toText(query.residentName), certNumId: toText(query.certNumId) }
  const known = findKnown(archive, person.certNumId)
  return known
    ? { record: { ...archive.blank, ...known }, id: toText(known.certNumId) }
    : { record: await newArchive(archive, person) }
}
