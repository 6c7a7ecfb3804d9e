/** Finds a resident's archive, and checks its diseases and completeness. */
import { isEmptyFor } from '@/common/emptiness'
import { sqlModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { parseRecord, type StoredRecord } from './stored-record'

export interface MedicalHistoryEntry {
  /** The code of a disease, such as "0202" for hypertension. */
  historyName?: string
  definiteDate?: string
  id?: unknown
  value?: string | readonly unknown[] | null
}

export interface Archive extends StoredRecord {
  residentName?: string
  certNumId?: string
  basicInfoHistoryList?: MedicalHistoryEntry[]
}

export interface ArchiveRow {
  id: number
  residentName: string | null
  certNumId: string | null
  divisionId: string | null
  specPopClass: string | null
  lastTime: number | null
  /** Undefined if the data can't be read: the resident must not count as healthy then. */
  archive: Archive | undefined
}

/**
 * Returns the resident's archive. `excludedRowId` is used to find a duplicate of that row. If two residents have the same
 * ID number by mistake, the archive with the matching name comes first.
 */
export async function findArchive(
  certNumId: unknown,
  excludedRowId?: number,
  residentName?: unknown,
): Promise<ArchiveRow | undefined> {
  if (!certNumId) return undefined
  const [row] = await sqlModel<Omit<ArchiveRow, 'archive'> & { data: string | null }>(
    `SELECT id, residentName, certNumId, divisionId, specPopClass, lastTime, data FROM profile
     WHERE ${buildResidentCondition()} AND id IS NOT ?2 AND ${notDeletedCondition()}
     ORDER BY residentName = ?3 DESC, lastTime DESC LIMIT 1`,
    [String(certNumId).trim(), excludedRowId, residentName],
  )
  if (!row) return undefined
  const { data, ...columns } = row
  return { ...columns, archive: parseRecord(data) }
}

/** Archives also list diseases that the resident doesn't have. Those entries have neither an `id` nor a value. */
export const hasDisease = (
  history: readonly MedicalHistoryEntry[] | null | undefined,
  code: string,
): boolean =>
  !!history?.some((entry) => entry.historyName === code && ('id' in entry || !!entry.value?.length))

/** The keys that count for an archive's completeness, and their labels in messages. */
const profileLabels = {
  residentName: '居民姓名',
  sex: '性别',
  householderRel: '户主',
  certNumId: '身份证号',
  nation: '民族',
  birthDate: '出生日期',
  residentType: '常住类型',
  phoneNum: '本人电话',
  company: '工作单位',
  contactName: '联系人姓名',
  contactTel: '联系人电话',
  permanentAdd: '户籍地址',
  currentAdd: '现住址',
  eduLevel: '文化程度',
  occupation: '职业',
  marryStat: '婚姻状况',
  bldType: '血型',
  rhBlood: 'RH',
  drugallergyHis: '药物过敏史',
  exposHis: '暴露史',
  paymethCode: '支付方式',
  respDoc: '责任医生',
  createName: '建档人员',
  createInfoTime: '建档日期',
  preIllness: '既往史-疾病',
  preSurgery: '既往史-手术',
  preTrauma: '既往史-外伤',
  disability: '残疾情况',
  preTransfusion: '既往史-输血',
  divisionName: '网格地址',
  geneticDisease: '遗传病史',
}

export const archiveCompletenessKeys = Object.keys(profileLabels)

/** Returns the labels of empty fields, or all labels without a record. */
export function getMissingProfileFields(record?: Record<string, unknown> | null): string[] {
  return Object.entries(profileLabels).flatMap(([key, label]) =>
    !record || isEmptyFor.completeness(record[key]) ? [label] : [],
  )
}
