import { uploadCopdProfile, uploadGxyFirsVis, uploadTnbFirsVis } from '@/api/endpoints'
import { hasAnyValue, isRecord, toRecords } from '@/common/values'
import { getSignBookData } from '@/config/cache'
import { createEmptyTexts, createZeros } from '@/records/blank'
import { blankRegionalCopdArchive } from '@/records/copd'
import { parseRecord, type StoredRecord } from '@/records/stored'
import { byResident } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

const institution = () => getSignBookData().hosNameCode ?? ''

/** A blank archive has a line for a drug, which stays here until something is entered in it. */
const isEntered = (row: unknown) => !isRecord(row) || hasAnyValue(row)

const asEntered = (archive: StoredRecord): StoredRecord =>
  Object.fromEntries(
    Object.entries(archive).map(([key, value]) => [
      key,
      Array.isArray(value) ? value.filter(isEntered) : value,
    ]),
  )

const specialArchive = {
  keyOf: byResident,
  // An accepted archive leaves the device.
  takeOver: () => ({}),
  ifUnanswered: 'send-again',
} as const satisfies Partial<UploadKind>

export const hypertensionArchiveUpload: UploadKind = {
  ...specialArchive,
  send: uploadGxyFirsVis,
  list: 'hyptensFirsVisList',
  toItem: (archive) => ({
    ...asEntered(archive),
    hyptensFirsVisDiaList: [],
    managerOrg: institution(),
    // Archives that a first visit opened have the doctor in `respDocId` alone.
    manaDoctorId: archive.respDoc || archive.respDocId,
  }),
}

export const diabetesArchiveUpload: UploadKind = {
  ...specialArchive,
  send: uploadTnbFirsVis,
  list: 'diabatesFirsVisList',
  toItem: (archive) => ({ ...asEntered(archive), orgId: institution() }),
}

const REGIONAL_TEXTS = [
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

const toWholeItem = (archive: StoredRecord): StoredRecord => ({ ...asEntered(archive), orgId: institution() })

/**
 * What the region's server reads of an archive, under its names. The rest goes along: an accepted archive leaves the
 * device.
 */
const mapDunarisCopdProfileUploadData = (archive: StoredRecord): StoredRecord => ({
  ...toWholeItem(archive),
  ...createEmptyTexts('createTime', 'dataSources', 'empiId', 'failMsg', 'modStat', 'tenantId', 'updateTime'),
  ...createEmptyTexts('zdyj', 'zgzddw', 'zgzdyj'),
  ...createZeros('id', 'createDept', 'createUser', 'isDeleted', 'status', 'updateUser'),
  ...Object.fromEntries(REGIONAL_TEXTS.map((key) => [key, archive[key] || ''])),
  createDate: archive.documentDate || '',
  createDoctorId: archive.createPer || '',
  symptom: archive.dateOfFirstVisit || '',
})

/** The usual form: the whole archive, which some entries keep in `data`. */
function toGeneralItem(archive: StoredRecord): StoredRecord {
  const whole = asEntered(parseRecord(archive.data) ?? archive)
  return {
    ...whole,
    hyptensFirsVisDiaList: [],
    managerOrg: institution() || whole.managerOrg,
    manaDoctorId: archive.respDoc || whole.manaDoctorId,
  }
}

const isRegional = ({ version }: StoredRecord) =>
  String(version).toLowerCase() === blankRegionalCopdArchive.version

/** All archives of a request have one form: the region's as soon as one of them was written on the region's page. */
export const copdArchiveUpload: UploadKind = {
  ...specialArchive,
  list: 'archives',
  send({ archives, deviceId }, options) {
    const items = toRecords(archives)
    const fields = items.some(isRegional)
      ? { data: items.map(mapDunarisCopdProfileUploadData), deviceId }
      : { dataList: items.map(toGeneralItem) }
    return uploadCopdProfile(fields, options)
  },
  amongAll: { send: uploadCopdProfile, list: 'copdProfileList', toItem: toWholeItem },
}
