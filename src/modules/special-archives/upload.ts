import { uploadCopdProfile, uploadGxyFirsVis, uploadTnbFirsVis } from '@/api/endpoints'
import { hasAnyValue, isRecord, toRecords } from '@/common/values'
import { getSignBookData } from '@/config/cache'
import { createEmptyTexts, createZeros } from '@/records/blank'
import { blankRegionalCopdArchive } from '@/records/copd'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { getResidentKey } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

const getInstitution = () => getSignBookData().hosNameCode ?? ''

/** A new archive contains an empty row for a drug. It isn't sent until the doctor fills it in. */
const isFilledRow = (row: unknown) => !isRecord(row) || hasAnyValue(row)

const omitEmptyRows = (archive: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(archive).map(([key, value]) => [
      key,
      Array.isArray(value) ? value.filter(isFilledRow) : value,
    ]),
  )

const commonUpload = {
  keyOf: getResidentKey,
  // Accepted archives are deleted from the device, so there is nothing to update.
  takeOver: () => ({}),
  ifUnanswered: 'send-again',
} as const satisfies Partial<UploadKind>

export const hypertensionArchiveUpload: UploadKind = {
  ...commonUpload,
  send: uploadGxyFirsVis,
  list: 'hyptensFirsVisList',
  toItem: (archive) => ({
    ...omitEmptyRows(archive),
    hyptensFirsVisDiaList: [],
    managerOrg: getInstitution(),
    // Archives that were created by a first visit have the doctor only in `respDocId`.
    manaDoctorId: archive.respDoc || archive.respDocId,
  }),
}

export const diabetesArchiveUpload: UploadKind = {
  ...commonUpload,
  send: uploadTnbFirsVis,
  list: 'diabatesFirsVisList',
  toItem: (archive) => ({ ...omitEmptyRows(archive), orgId: getInstitution() }),
}

const REGIONAL_TEXT_KEYS = [
  'certNumId',
  'createUnit',
  'infoNum',
  'manaDoctorId',
  'manaUnitId',
  'qzjg',
  'cancellationDate',
  'cancellationReason',
  'father_history',
  'father_other_family_history',
  'mother_history',
  'mother_other_family_history',
  'siblings_history',
  'siblings_other_family_history',
  'children_history',
  'children_other_family_history',
]

const toItemWithInstitution = (archive: StoredRecord): StoredRecord => ({
  ...omitEmptyRows(archive),
  orgId: getInstitution(),
})

/**
 * Adds the keys that the region's server reads. Also sends all other values, because the device deletes accepted
 * archives.
 */
const mapDunarisCopdProfileUploadData = (archive: StoredRecord): StoredRecord => ({
  ...toItemWithInstitution(archive),
  ...createEmptyTexts('createTime', 'dataSources', 'empiId', 'failMsg', 'modStat', 'tenantId', 'updateTime'),
  ...createEmptyTexts('zdyj', 'zgzddw', 'zgzdyj'),
  ...createZeros('id', 'createDept', 'createUser', 'isDeleted', 'status', 'updateUser'),
  ...Object.fromEntries(REGIONAL_TEXT_KEYS.map((key) => [key, archive[key] || ''])),
  createDate: archive.documentDate || '',
  createDoctorId: archive.createPer || '',
  symptom: archive.dateOfFirstVisit || '',
})

/** The format of all other servers: the complete archive, which some entries store as text in `data`. */
function toGeneralItem(archive: StoredRecord): StoredRecord {
  const fullArchive = omitEmptyRows(parseRecord(archive.data) ?? archive)
  return {
    ...fullArchive,
    hyptensFirsVisDiaList: [],
    managerOrg: getInstitution() || fullArchive.managerOrg,
    manaDoctorId: archive.respDoc || fullArchive.manaDoctorId,
  }
}

const isRegionalArchive = ({ version }: StoredRecord) =>
  String(version).toLowerCase() === blankRegionalCopdArchive.version

/** All archives of a request need the same format: the region's if one of them was written on the region's page. */
export const copdArchiveUpload: UploadKind = {
  ...commonUpload,
  list: 'archives',
  send({ archives, deviceId }, options) {
    const items = toRecords(archives)
    const requestFields = items.some(isRegionalArchive)
      ? { data: items.map(mapDunarisCopdProfileUploadData), deviceId }
      : { dataList: items.map(toGeneralItem) }
    return uploadCopdProfile(requestFields, options)
  },
  amongAll: { send: uploadCopdProfile, list: 'copdProfileList', toItem: toItemWithInstitution },
}
