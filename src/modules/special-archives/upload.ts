import { uploadCopdProfile, uploadGxyFirsVis, uploadTnbFirsVis } from '@/api/endpoints'
import { hasAnyValue, isRecord, toRecords } from '@/common/values'
import { getSignBookData } from '@/config/cache'
import { createEmptyTexts, createZeroValues } from '@/records/blank'
import { blankRegionalCopdArchive } from '@/records/copd'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { getResidentKey } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

const getInstitutionCode = () => getSignBookData().hosNameCode ?? ''

/** Returns false for the empty drug row that a new archive contains. */
const isFilledRow = (row: unknown) => !isRecord(row) || hasAnyValue(row)

const omitEmptyRows = (archive: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(archive).map(([key, value]) => [
      key,
      Array.isArray(value) ? value.filter(isFilledRow) : value,
    ]),
  )

const commonUploadOptions = {
  keyOf: getResidentKey,
  // Accepted archives are deleted from the device, so there is nothing to update.
  takeOver: () => ({}),
  ifUnanswered: 'send-again',
} as const satisfies Partial<UploadKind>

export const hypertensionArchiveUpload: UploadKind = {
  ...commonUploadOptions,
  send: uploadGxyFirsVis,
  list: 'hyptensFirsVisList',
  toItem: (archive) => ({
    ...omitEmptyRows(archive),
    hyptensFirsVisDiaList: [],
    managerOrg: getInstitutionCode(),
    // `respDoc` is empty until a doctor is selected on the archive's page.
    manaDoctorId: archive.respDoc || archive.respDocId,
  }),
}

export const diabetesArchiveUpload: UploadKind = {
  ...commonUploadOptions,
  send: uploadTnbFirsVis,
  list: 'diabatesFirsVisList',
  toItem: (archive) => ({ ...omitEmptyRows(archive), orgId: getInstitutionCode() }),
}

/** The regional server expects these keys in every archive, with an empty text for a missing value. */
const REGIONAL_SERVER_TEXT_KEYS = [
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
  orgId: getInstitutionCode(),
})

/**
 * Returns the archive in the regional server's format. All other values are sent as well, because the device deletes
 * accepted archives.
 */
const mapDunarisCopdProfileUploadData = (archive: StoredRecord): StoredRecord => ({
  ...toItemWithInstitution(archive),
  ...createEmptyTexts('createTime', 'dataSources', 'empiId', 'failMsg', 'modStat', 'tenantId', 'updateTime'),
  ...createEmptyTexts('zdyj', 'zgzddw', 'zgzdyj'),
  ...createZeroValues('id', 'createDept', 'createUser', 'isDeleted', 'status', 'updateUser'),
  ...Object.fromEntries(REGIONAL_SERVER_TEXT_KEYS.map((key) => [key, archive[key] || ''])),
  createDate: archive.documentDate || '',
  createDoctorId: archive.createPer || '',
  symptom: archive.dateOfFirstVisit || '',
})

/**
 * Returns the archive in the general format, for requests without regional archives. Some entries of the stored list
 * contain the complete archive as text in `data`.
 */
function toGeneralArchiveFormat(archive: StoredRecord): StoredRecord {
  const fullArchive = omitEmptyRows(parseRecord(archive.data) ?? archive)
  return {
    ...fullArchive,
    hyptensFirsVisDiaList: [],
    managerOrg: getInstitutionCode() || fullArchive.managerOrg,
    manaDoctorId: archive.respDoc || fullArchive.manaDoctorId,
  }
}

const isRegionalArchive = ({ version }: StoredRecord) =>
  String(version).toLowerCase() === blankRegionalCopdArchive.version

/** A request can't mix the two formats: if one of its archives is regional, all are sent in the regional format. */
export const copdArchiveUpload: UploadKind = {
  ...commonUploadOptions,
  list: 'archives',
  send({ archives, deviceId, ...login }, options) {
    const items = toRecords(archives)
    const requestFields = items.some(isRegionalArchive)
      ? { data: items.map(mapDunarisCopdProfileUploadData), deviceId }
      : { dataList: items.map(toGeneralArchiveFormat) }
    return uploadCopdProfile({ ...login, ...requestFields }, options)
  },
  amongAll: { send: uploadCopdProfile, list: 'copdProfileList', toItem: toItemWithInstitution },
}
