/** What the page of an archive begins with: a stored one, or a new one that knows who files it. */
import { today } from '@/common/dates'
import { getAnalysisIdCard, idNumberKey, validIdCard } from '@/common/id-card'
import { plainName } from '@/common/text'
import { text } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { doctorOptions } from '@/dictionary/dict-data'
import type { FormRecord } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { Gone } from '@/records/refusal'
import { readRecord, type StoredRecord } from '@/records/stored'
import { useAppStore } from '@/store/app'
import { regionParts } from './addresses'
import { baseInfoData, type Disease, toFields } from './record'

/** The name that belongs to the number. Whoever has filed the archive may be another doctor. */
function responsibleDoctor({ respDoc, respDocName, createPer, createName }: StoredRecord): string {
  // The list may have somebody without a number.
  const listed = doctorOptions().find(({ value }) => value && value === text(respDoc))?.text
  const hasFiled = !respDoc || text(respDoc) === text(createPer)
  return listed || text(respDocName || (hasFiled ? createName : ''))
}

/** The record as the form has it. */
export function toForm(record: StoredRecord, diseases: readonly Disease[]): FormRecord {
  const respDocName = responsibleDoctor(record)
  const currentAdd = record.currentAdd || record.permanentAdd || ''
  const whole = { ...record, respDocName, currentAdd }
  return { ...toFields(whole, diseases), ...regionParts(whole) }
}

/** Another page may have sent the doctor here with a name, or with the ID number that was typed in its place. */
export function blankArchive({ residentName }: PageQuery): FormRecord {
  const { userInfo, signBookData } = useAppStore()
  const { name = '', doctorNo = '' } = userInfo.doctorInfo ?? {}
  const certNumId = idNumberKey(residentName)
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
      : { residentName: plainName(text(residentName)) }),
  }
}

export async function openArchive(query: PageQuery, diseases: readonly Disease[]): Promise<OpenedRecord> {
  if (query.type !== 'edit') return { record: toForm(blankArchive(query), diseases) }
  const where = `id = ? AND ${notDeletedCondition()}`
  const [row] = await findModel<{ id: number; data: string }>('profile', where, [query.id])
  const record = readRecord(row?.data)
  // As a blank one it would be saved over what can't be read, or beside what was deleted.
  if (!row || !record) throw new Gone('未找到档案数据')
  return { record: toForm(record, diseases), id: row.id }
}
