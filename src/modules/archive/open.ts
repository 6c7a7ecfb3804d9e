/** What the page of an archive begins with: a stored one, or a new one that knows who files it. */
import { today } from '@/common/dates'
import { getAnalysisIdCard, normalizeIdNumber, validIdCard } from '@/common/id-card'
import { cleanTypedName } from '@/common/text'
import { toText } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { getDoctorOptions } from '@/dictionary/dict-data'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { RecordDeletedError } from '@/records/refusal'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import { getAddressRegions } from './addresses'
import { archiveToFields, baseInfoData, type ListedDisease } from './record'

/** The name that belongs to the number. Whoever has filed the archive may be another doctor. */
function responsibleDoctor({ respDoc, respDocName, createPer, createName }: StoredRecord): string {
  // The list may have somebody without a number.
  const listed = getDoctorOptions().find(({ value }) => value && value === toText(respDoc))?.text
  const hasFiled = !respDoc || toText(respDoc) === toText(createPer)
  return listed || toText(respDocName || (hasFiled ? createName : ''))
}

/** The record as the form has it. */
export function archiveToForm(record: StoredRecord, diseases: readonly ListedDisease[]): FormRecord {
  const respDocName = responsibleDoctor(record)
  const currentAdd = record.currentAdd || record.permanentAdd || ''
  const whole = { ...record, respDocName, currentAdd }
  return { ...archiveToFields(whole, diseases), ...getAddressRegions(whole) }
}

/** Another page may have sent the doctor here with a name, or with the ID number that was typed in its place. */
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
  diseases: readonly ListedDisease[],
): Promise<OpenedRecord> {
  if (query.type !== 'edit') return { record: archiveToForm(createBlankArchive(query), diseases) }
  const where = `id = ? AND ${notDeletedCondition()}`
  const [row] = await findModel<{ id: number; data: string }>('profile', where, [query.id])
  const record = parseRecord(row?.data)
  // As a blank one it would be saved over what can't be read, or beside what was deleted.
  if (!row || !record) throw new RecordDeletedError('未找到档案数据')
  return { record: archiveToForm(record, diseases), id: row.id }
}
