/** The archive that a resident's first visit for a disease opens. */
import { formatTime, today } from '@/common/dates'
import { isBlank } from '@/common/values'
import type { UserInfo } from '@/config/records'
import { mapRecord } from '@/forms/map-record'
import type { FormRecord } from '@/forms/types'
import { findArchive } from '@/records/archive'
import {
  findSpecialArchive,
  touchSpecialArchiveEntryToTop,
  upsertSpecialArchiveStorageEntry,
} from '@/records/special-archives'
import type { VisitKind } from './kind'

/** The visit's values go over the resident's archive; what a doctor filled in there by hand stays. */
export async function openSpecialArchive(
  { archive }: VisitKind,
  visit: FormRecord,
  { doctorInfo }: UserInfo,
): Promise<void> {
  const certNumId = String(visit.certNumId)
  const history = (await findArchive(certNumId))?.archive?.basicInfoHistoryList
  // Stays undefined without an archive, a history list or an entry for this disease; today then
  // serves as the day of diagnosis.
  const diagnosed = history?.find(({ historyName }) => historyName === archive.diseaseCode)?.definiteDate
  const existing = findSpecialArchive(archive.key, certNumId)
  const doctorNo = doctorInfo?.doctorNo ?? ''
  const opening: FormRecord = {
    ...archive.blank,
    documentDate: today(),
    createTime: formatTime(Date.now()),
    createPer: doctorNo,
    ...archive.opening(diagnosed || today(), { name: doctorInfo?.name ?? '', doctorNo }),
  }
  // Blank values are left out so that they can't cover an opening value: a blank documentDate
  // gives way to today, a filled one stays.
  const keptByHand = Object.fromEntries(Object.entries(existing ?? {}).filter(([, value]) => !isBlank(value)))
  // Later spreads win, so the visit's mapped values go over those already there. Upload status and
  // reason come last, which resets them even if the existing entry was uploaded.
  upsertSpecialArchiveStorageEntry(archive.key, {
    ...opening,
    ...keptByHand,
    ...mapRecord(visit, archive.fromVisit, { isEmpty: isBlank }),
    certNumId,
    uploadStatus: archive.blank.uploadStatus,
    reason: '',
  })
}

/**
 * Turns the ID number into text just as openSpecialArchive does, so that both look for the same
 * entry.
 */
export const touchSpecialArchive = ({ archive }: VisitKind, visit: FormRecord): boolean =>
  touchSpecialArchiveEntryToTop(archive.key, String(visit.certNumId))
