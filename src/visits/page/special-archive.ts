/** The archive that a resident's first visit for a disease opens. */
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

type Archive = NonNullable<VisitKind['archive']>

/** The visit's values go over the resident's archive; what a doctor filled in there by hand stays. */
export async function saveSpecialArchiveFromVisit(
  archive: Archive,
  visit: FormRecord,
  { doctorInfo }: UserInfo,
): Promise<void> {
  const { storedAs, disease } = recordKinds[archive.name]
  const certNumId = String(visit.certNumId)
  const history = (await findArchive(certNumId))?.archive?.basicInfoHistoryList
  const diagnosed = history?.find(({ historyName }) => historyName === disease.code)?.definiteDate
  const existing = findSpecialArchive(storedAs, certNumId)
  const doctorNo = doctorInfo?.doctorNo ?? ''
  const opening: FormRecord = {
    ...archive.blank,
    documentDate: today(),
    createTime: formatTime(Date.now()),
    createPer: doctorNo,
    ...archive.opening(diagnosed || today(), { name: doctorInfo?.name ?? '', doctorNo }),
    // One that was written by hand may name whoever has opened it without the number.
    ...(existing && createEmptyTexts('createPer', 'createName')),
  }
  const keptByHand = Object.fromEntries(Object.entries(existing ?? {}).filter(([, value]) => !isBlank(value)))
  upsertSpecialArchiveStorageEntry(storedAs, {
    ...opening,
    ...keptByHand,
    ...mapRecord(visit, archive.fromVisit, { isEmpty: isBlank }),
    certNumId,
    uploadStatus: archive.blank.uploadStatus,
    reason: '',
  })
}

/** The server has one that was written by hand, in whose place a new one would come. */
export const hasSentSpecialArchive = ({ name }: Archive, visit: FormRecord): boolean =>
  wasSpecialArchiveSent(recordKinds[name].storedAs, String(visit.certNumId))

/** One that was opened for a mistyped ID number goes along with the visit that has the right one. */
export async function renumberSpecialArchive(
  { name }: Archive,
  former: string,
  { certNumId, residentName }: FormRecord,
): Promise<void> {
  const { storedAs } = recordKinds[name]
  const number = String(certNumId)
  const opened = findSpecialArchive(storedAs, former)
  if (!opened || findSpecialArchive(storedAs, number) || (await findArchive(former))) return
  upsertSpecialArchiveStorageEntry(storedAs, { ...opened, certNumId: number, residentName })
  deleteSpecialArchive(storedAs, former)
}

export const moveSpecialArchiveToTop = ({ name }: Archive, visit: FormRecord): boolean =>
  touchSpecialArchiveEntryToTop(recordKinds[name].storedAs, String(visit.certNumId))
