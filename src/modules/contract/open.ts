/** Opens a stored contract, or creates a new one, blank or copied from an earlier contract. */
import { today } from '@/common/dates'
import { errorText } from '@/common/errors'
import { getAnalysisIdCard } from '@/common/id-card'
import { toRecords, toText } from '@/common/values'
import { copyLastContract, isNewerPhoneNumber } from '@/contracts/next-contract'
import { getOfferedServiceItems, splitFamilySigningServiceNumbers } from '@/contracts/service-items'
import { addYears } from '@/contracts/terms'
import { findModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import type { OpenedRecord } from '@/forms/use-open-record'
import type { PageQuery } from '@/platform'
import { type ArchiveRow, findArchive } from '@/records/archive'
import { personSignData } from '@/records/contracts'
import { replaceNames } from '@/records/resident-names'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { RecordDeletedError, UserFacingError } from '@/records/user-facing-errors'

export interface OpenedContract extends OpenedRecord {
  record: StoredRecord
  /** Undefined for a new contract. */
  id?: number
  /** The new contract was copied from an earlier one. */
  fromHistory?: true
  /** The services in that earlier contract. */
  servicesBefore?: string
  notice?: string
}

interface ContractRow {
  id: number
  residentName: string | null
  uploadStatus: string | null
  data: string | null
}

const getNewContractDates = ({ validTerm }: StoredRecord): StoredRecord => ({
  signaTime: today(),
  validTermYear: validTerm ? addYears(today(), validTerm) : '',
})

/** Adds missing keys, and converts values to the texts that the form needs. */
const toFormRecord = (record: StoredRecord): StoredRecord => ({
  ...personSignData,
  ...record,
  validTerm: toText(record.validTerm),
  contractDocId: toText(record.contractDocId),
  serverPackage: splitFamilySigningServiceNumbers(record.serverPackage).join(','),
})

/** Returns the contract's values about the resident. Leaves out birthday and sex if the ID number is invalid. */
export function getContractResidentFields({
  residentName,
  certNumId,
  specPopClass,
}: Partial<Record<'residentName' | 'certNumId' | 'specPopClass', unknown>>): StoredRecord {
  const idCardInfo = getAnalysisIdCard(certNumId, 'info')
  return {
    residentName: toText(residentName),
    partybName: toText(residentName),
    certNumId: toText(certNumId),
    residentType: toText(specPopClass),
    ...(idCardInfo && { birthday: idCardInfo.birthDate, sex: idCardInfo.sex }),
  }
}

export async function openContract(query: PageQuery): Promise<OpenedContract> {
  if (query.type !== 'edit' && !query.id) {
    const blankContract = query.residentName
      ? { ...personSignData, ...getContractResidentFields(query) }
      : personSignData
    return { record: toFormRecord({ ...blankContract, ...getNewContractDates(personSignData) }) }
  }
  // A deleted contract can still be copied.
  const condition = query.type === 'edit' ? notDeletedCondition() : 'true'
  const [row] = await findModel<ContractRow>('personSign', `id = ? AND ${condition}`, [query.id])
  // Takes the name from the row's column, which is current even if the name was corrected.
  const record = replaceNames(parseRecord(row?.data), () => row?.residentName)

  if (query.type === 'edit') {
    if (!row) throw new RecordDeletedError('找不到这份签约记录，可能已被删除')
    if (!record) throw new UserFacingError('该签约记录数据已损坏，无法编辑')
    if (row.uploadStatus === '已上传' && record.no) throw new UserFacingError('已上传的数据不可编辑')
    return { record: toFormRecord(record), id: row.id }
  }

  if (!record) {
    return {
      record: toFormRecord({ ...personSignData, ...getNewContractDates(personSignData) }),
      notice: row && '带出历史签约失败：记录数据已损坏',
    }
  }
  const { specPopClass, notice, ...archiveRow } = await readArchiveWithNotice(record.certNumId)
  const residentType = specPopClass || record.residentType
  // Only selects services for the resident's current classes. Others from the last contract, such as those for a
  // pregnancy, can be selected again.
  const offeredServiceNumbers = getOfferedServiceItems(residentType).map(({ serNo }) => serNo)
  const serverPackage = offeredServiceNumbers.length ? offeredServiceNumbers : record.serverPackage
  return {
    record: toFormRecord({
      ...copyLastContract(record),
      ...getNewContractDates(record),
      ...getNewerPhones(record, archiveRow, await findOtherContracts(record.certNumId, row?.id)),
      residentType,
      serverPackage,
      id: '',
      no: '',
    }),
    fromHistory: true,
    servicesBefore: splitFamilySigningServiceNumbers(record.serverPackage).join(','),
    notice: ['本次为新建签约，已带入上次签约信息', notice].filter(Boolean).join('\n'),
  }
}

async function findOtherContracts(certNumId: unknown, excludedId: unknown): Promise<StoredRecord[]> {
  const rows = await findModel<ContractRow>('personSign', `${buildResidentCondition()} AND id != ?2`, [
    certNumId,
    excludedId,
  ])
  return toRecords(rows.map(({ data }) => parseRecord(data)))
}

/** Returns the archive's telephone number, if it is newer, under each key that has the last contract's number. */
function getNewerPhones(
  lastContract: StoredRecord,
  { archive, lastTime }: Partial<ArchiveRow>,
  otherContracts: readonly StoredRecord[],
): StoredRecord {
  const formerPhone = lastContract.mobilePhone || lastContract.phone
  if (
    !formerPhone ||
    !archive ||
    !isNewerPhoneNumber(archive.phoneNum, lastTime, lastContract, otherContracts)
  )
    return {}
  const phoneKeys = ['phone', 'mobilePhone'].filter((key) => lastContract[key] === formerPhone)
  return Object.fromEntries(phoneKeys.map((key) => [key, archive.phoneNum]))
}

/** Adds a notice if the archive has no population classes. Then those of the earlier contract stay. */
async function readArchiveWithNotice(certNumId: unknown): Promise<Partial<ArchiveRow> & { notice?: string }> {
  try {
    const archive = await findArchive(certNumId)
    return archive?.specPopClass ? archive : { ...archive, notice: '未找到个人档案' }
  } catch (error) {
    console.error('读取个人档案失败', errorText(error))
    return { notice: '查询个档出错了' }
  }
}
