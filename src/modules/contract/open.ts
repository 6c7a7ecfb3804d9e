/** What a contract's page begins with: a stored contract, a copy of an earlier one, or a blank one. */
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
import { replaceNames } from '@/records/people'
import { RecordDeletedError, UserFacingError } from '@/records/refusal'
import { parseRecord, type StoredRecord } from '@/records/stored'

export interface OpenedContract extends OpenedRecord {
  record: StoredRecord
  /** The row that a save changes; none for a new contract. */
  id?: number
  /** It was filled from an earlier contract. */
  fromHistory?: true
  /** What that one promised. */
  servicesBefore?: string
  notice?: string
}

interface ContractRow {
  id: number
  residentName: string | null
  uploadStatus: string | null
  data: string | null
}

const newDates = ({ validTerm }: StoredRecord): StoredRecord => ({
  signaTime: today(),
  validTermYear: validTerm ? addYears(today(), validTerm) : '',
})

/** In the form's words: codes are texts, chosen services one text. */
const toFields = (record: StoredRecord): StoredRecord => ({
  ...personSignData,
  ...record,
  validTerm: toText(record.validTerm),
  contractDocId: toText(record.contractDocId),
  serverPackage: splitFamilySigningServiceNumbers(record.serverPackage).join(','),
})

/** What a contract takes from the resident. An ID number that can't be right says neither age nor sex. */
export function getContractResidentFields({
  residentName,
  certNumId,
  specPopClass,
}: Partial<Record<'residentName' | 'certNumId' | 'specPopClass', unknown>>): StoredRecord {
  const known = getAnalysisIdCard(certNumId, 'info')
  return {
    residentName: toText(residentName),
    partybName: toText(residentName),
    certNumId: toText(certNumId),
    residentType: toText(specPopClass),
    ...(known && { birthday: known.birthDate, sex: known.sex }),
  }
}

export async function openContract(query: PageQuery): Promise<OpenedContract> {
  if (query.type !== 'edit' && !query.id) {
    const blank = query.residentName
      ? { ...personSignData, ...getContractResidentFields(query) }
      : personSignData
    return { record: toFields({ ...blank, ...newDates(personSignData) }) }
  }
  // A new contract may begin like one that was deleted.
  const condition = query.type === 'edit' ? notDeletedCondition() : 'true'
  const [row] = await findModel<ContractRow>('personSign', `id = ? AND ${condition}`, [query.id])
  // The resident's name may have been corrected since.
  const record = replaceNames(parseRecord(row?.data), () => row?.residentName)

  if (query.type === 'edit') {
    if (!row) throw new RecordDeletedError('找不到这份签约记录，可能已被删除')
    if (!record) throw new UserFacingError('该签约记录数据已损坏，无法编辑')
    if (row.uploadStatus === '已上传' && record.no) throw new UserFacingError('已上传的数据不可编辑')
    return { record: toFields(record), id: row.id }
  }

  if (!record) {
    return {
      record: toFields({ ...personSignData, ...newDates(personSignData) }),
      notice: row && '带出历史签约失败：记录数据已损坏',
    }
  }
  const { specPopClass, notice, ...known } = await readArchive(record.certNumId)
  const residentType = specPopClass || record.residentType
  // What the last one promised may have been for somebody who was pregnant then: it can be ticked again.
  const offered = getOfferedServiceItems(residentType).map(({ serNo }) => serNo)
  const serverPackage = offered.length ? offered : record.serverPackage
  return {
    record: toFields({
      ...copyLastContract(record),
      ...newDates(record),
      ...correctedPhones(record, known, await contractsBeside(record.certNumId, row?.id)),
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

async function contractsBeside(certNumId: unknown, id: unknown): Promise<StoredRecord[]> {
  const rows = await findModel<ContractRow>('personSign', `${buildResidentCondition()} AND id != ?2`, [
    certNumId,
    id,
  ])
  return toRecords(rows.map(({ data }) => parseRecord(data)))
}

/** In place of the number that the last contract has, also where that stands twice. */
function correctedPhones(
  last: StoredRecord,
  { archive, lastTime }: Partial<ArchiveRow>,
  contractsBefore: readonly StoredRecord[],
): StoredRecord {
  const former = last.mobilePhone || last.phone
  if (!former || !archive || !isNewerPhoneNumber(archive.phoneNum, lastTime, last, contractsBefore)) return {}
  const keys = ['phone', 'mobilePhone'].filter((key) => last[key] === former)
  return Object.fromEntries(keys.map((key) => [key, archive.phoneNum]))
}

/** Without classes in the resident's archive those of the earlier contract do. */
async function readArchive(certNumId: unknown): Promise<Partial<ArchiveRow> & { notice?: string }> {
  try {
    const archive = await findArchive(certNumId)
    return archive?.specPopClass ? archive : { ...archive, notice: '未找到个人档案' }
  } catch (error) {
    console.error('读取个人档案失败', errorText(error))
    return { notice: '查询个档出错了' }
  }
}
