/** Opens a stored archive or creates a blank one. */
import { today } from '@/common/dates'
import { getAnalysisIdCard, normalizeIdNumber, validIdCard } from '@/common/id-card'
import { cleanTypedName } from '@/common/text'
import { toText } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { getDoctorOptions } from '@/dictionary/dictionary-options'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { RecordDeletedError } from '@/records/user-facing-errors'
import { useAppStore } from '@/store/app'
import { getAddressRegions } from './addresses'
import { archiveToFields, baseInfoData, type DictionaryDisease } from './record'

/** Returns the name of the doctor with the number in `respDoc`. Another doctor may have created the archive. */
function getResponsibleDoctorName({ respDoc, respDocName, createPer, createName }: StoredRecord): string {
  // Skips entries without a number, because they would match an empty `respDoc`.
  const listedDoctorName = getDoctorOptions().find(({ value }) => value && value === toText(respDoc))?.text
  const isCreatorResponsible = !respDoc || toText(respDoc) === toText(createPer)
  return listedDoctorName || toText(respDocName || (isCreatorResponsible ? createName : ''))
}

/** Converts a stored archive to the values of the form. */
export function archiveToForm(record: StoredRecord, diseases: readonly DictionaryDisease[]): FormRecord {
  const respDocName = getResponsibleDoctorName(record)
  const currentAdd = record.currentAdd || record.permanentAdd || ''
  const recordWithDefaults = { ...record, respDocName, currentAdd }
  return { ...archiveToFields(recordWithDefaults, diseases), ...getAddressRegions(recordWithDefaults) }
}

/** `residentName` comes from the page that opens this one. It can also be an ID number. */
export function createBlankArchive({ residentName }: PageQuery): FormRecord {
  const { userInfo, signBookData } = useAppStore()
  const { name = '', doctorNo = '' } = userInfo.doctorInfo ?? {}
  const certNumId = normalizeIdNumber(residentName)
  return {
    ...baseInfoData,
    createName: name,
    respDocName: name,
    createPer: doctorNo,
    respDoc: doctorNo,
    orgId: signBookData.hosNameCode ?? '',
    createInfoTime: today(),
    ...(validIdCard(certNumId)
      ? { certNumId, birthDate: getAnalysisIdCard(certNumId) }
      : { residentName: cleanTypedName(toText(residentName)) }),
  }
}

export async function openArchive(
  query: PageQuery,
  diseases: readonly DictionaryDisease[],
): Promise<OpenedRecord> {
  if (query.type !== 'edit') return { record: archiveToForm(createBlankArchive(query), diseases) }
  const where = `id = ? AND ${notDeletedCondition()}`
  const [row] = await findModel<{ id: number; data: string }>('profile', where, [query.id])
  const record = parseRecord(row?.data)
  // Throws an error instead of opening a blank archive: saving that would overwrite a damaged archive or restore a
  // deleted one.
  if (!row || !record) throw new RecordDeletedError('未找到档案数据')
  return { record: archiveToForm(record, diseases), id: row.id }
}
