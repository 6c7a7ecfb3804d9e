/** Creates and updates the special archive that belongs to a resident's visits for a disease. */
import { formatTime, today } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { UserInfo } from '@/config/types'
import {
  deleteSpecialArchive,
  findSpecialArchive,
  touchSpecialArchiveEntryToTop,
  upsertSpecialArchiveStorageEntry,
  wasSpecialArchiveSent,
} from '@/database/special-archives'
import { mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import { findArchive } from '@/records/archive'
import { createEmptyTexts } from '@/records/blank'
import { recordKinds } from '@/records/kinds'
import type { VisitKind } from '../kind'

type SpecialArchiveConfig = NonNullable<VisitKind['archive']>

/** Overwrites the resident's special archive with the values of the visit. All other values in it stay. */
export async function saveSpecialArchiveFromVisit(
  archive: SpecialArchiveConfig,
  visit: FormRecord,
  { doctorInfo }: UserInfo,
): Promise<void> {
  const { storedAs, disease } = recordKinds[archive.name]
  const certNumId = String(visit.certNumId)
  const diseaseHistory = (await findArchive(certNumId))?.archive?.basicInfoHistoryList
  const diagnosisDate = diseaseHistory?.find(({ historyName }) => historyName === disease.code)?.definiteDate
  const existingArchive = findSpecialArchive(storedAs, certNumId)
  const doctorNo = doctorInfo?.doctorNo ?? ''
  const initialValues: FormRecord = {
    ...archive.blank,
    documentDate: today(),
    createTime: formatTime(Date.now()),
    createPer: doctorNo,
    ...archive.opening(diagnosisDate || today(), { name: doctorInfo?.name ?? '', doctorNo }),
    // An existing archive may name its creator without a number. The current doctor's number doesn't belong there.
    ...(existingArchive && createEmptyTexts('createPer', 'createName')),
  }
  const existingValues = Object.fromEntries(
    Object.entries(existingArchive ?? {}).filter(([, value]) => !isBlank(value)),
  )
  upsertSpecialArchiveStorageEntry(storedAs, {
    ...initialValues,
    ...existingValues,
    ...mapRecord(visit, archive.fromVisit, { isEmpty: isBlank }),
    certNumId,
    uploadStatus: archive.blank.uploadStatus,
    reason: '',
  })
}

/** Returns whether the server already has a special archive, which a new one would replace. */
export const hasSentSpecialArchive = ({ name }: SpecialArchiveConfig, visit: FormRecord): boolean =>
  wasSpecialArchiveSent(recordKinds[name].storedAs, String(visit.certNumId))

/** Moves a special archive that was created for a mistyped ID number to the corrected one. */
export async function updateSpecialArchiveIdNumber(
  { name }: SpecialArchiveConfig,
  formerNumber: string,
  { certNumId, residentName }: FormRecord,
): Promise<void> {
  const { storedAs } = recordKinds[name]
  const newIdNumber = String(certNumId)
  const formerArchive = findSpecialArchive(storedAs, formerNumber)
  if (!formerArchive || findSpecialArchive(storedAs, newIdNumber) || (await findArchive(formerNumber))) return
  upsertSpecialArchiveStorageEntry(storedAs, { ...formerArchive, certNumId: newIdNumber, residentName })
  deleteSpecialArchive(storedAs, formerNumber)
}

export const moveSpecialArchiveToTop = ({ name }: SpecialArchiveConfig, visit: FormRecord): boolean =>
  touchSpecialArchiveEntryToTop(recordKinds[name].storedAs, String(visit.certNumId))
