/** Stores uploaded records, and returns a result for each one. */
import dayjs from 'dayjs'
import { validIdCard } from '@/common/id-card'
import { users } from './data/staff'
import { countAdditionalVisits } from './data/visits'
import { addHousehold, toStoredHousehold } from './households'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './request-error'
import { type JsonRecord, omitKeys, toRecords, toText } from './values'

interface UploadDefinition {
  kind: SampleRecordKind
  /** The possible keys of the list of records. */
  lists: string[]
  /** Uploads without a device ID are rejected. */
  deviceId?: true
  /** Keys that a record must have, with the type of their values. Those with a question mark are optional. */
  shape?: Record<string, keyof typeof VALUE_CHECKS>
  /**
   * Finds the stored version of a record without a server identifier. Without this entry, such a record is always new.
   */
  knownBy?: keyof typeof MATCH_CHECKS
  /** Converts an uploaded record into the stored form. `storedRecord` is its previous version. */
  write?: (sentRecord: JsonRecord, records: SampleRecords, storedRecord: JsonRecord) => JsonRecord
  /** Converts the stored record into the reply. */
  answer?: (record: JsonRecord, records: SampleRecords) => JsonRecord
}

const VALUE_CHECKS = {
  text: (value: unknown) => typeof value === 'string' && value.trim() !== '',
  day: (value: unknown) => /^\d{4}-\d\d-\d\d$/.test(toText(value)) && dayjs(toText(value)).isValid(),
  /** In milliseconds. */
  time: (value: unknown) => typeof value === 'number',
  list: Array.isArray,
}

function findShapeError(sentRecord: JsonRecord, shape: UploadDefinition['shape'] = {}): string {
  for (const [shapeKey, valueType] of Object.entries(shape)) {
    const name = shapeKey.replace('?', '')
    const value = sentRecord[name]
    if (toText(value) === '' && valueType !== 'list') {
      if (name === shapeKey) return `${name} 不能为空`
    } else if ((value !== undefined || name === shapeKey) && !VALUE_CHECKS[valueType](value))
      return `${name} 的格式不正确`
  }
  return ''
}

/** Checks whether an uploaded record and a stored one of the same resident are the same record. */
const MATCH_CHECKS = {
  resident: () => true,
  day: (sentRecord: JsonRecord, storedRecord: JsonRecord) =>
    toText(storedRecord.followupDate) === toText(sentRecord.followupDate || sentRecord.visitDate),
  exam: (sentRecord: JsonRecord, storedRecord: JsonRecord) => storedRecord.examDate === sentRecord.examDate,
  barcode: (sentRecord: JsonRecord, storedRecord: JsonRecord) =>
    storedRecord.barcodeNum === sentRecord.barcodeNum,
  /** A head can have several households. */
  household: (sentRecord: JsonRecord, storedRecord: JsonRecord) =>
    storedRecord.houseNum === sentRecord.houseNum,
}

const getIdNumber = (sentRecord: JsonRecord) =>
  toText(sentRecord.certNumId || sentRecord.idcard || sentRecord.headCertNum)

const getOrCreateBarcode = (sentRecord: JsonRecord, records: SampleRecords, storedRecord: JsonRecord) =>
  toText(sentRecord.barcodeNum || storedRecord.barcodeNum) || `8${records.newId().slice(-11)}`

const toStoredArchive = (
  sentRecord: JsonRecord,
  records: SampleRecords,
  storedRecord: JsonRecord,
): JsonRecord => ({
  ...sentRecord,
  infoNum:
    toText(sentRecord.infoNum || storedRecord.infoNum) ||
    `${toText(sentRecord.divisionId)}${records.newId().slice(-5)}`,
  barcodeNum: getOrCreateBarcode(sentRecord, records, storedRecord),
})

/** For these kinds of visits, the server keeps a drug that an upload lacks until the device reports it as removed. */
const KINDS_REPORTING_REMOVED_DRUGS = ['hypertension', 'diabetes']

function mergeDrugs(
  kind: SampleRecordKind,
  sentRecord: JsonRecord,
  storedRecord: JsonRecord,
  drugListKey: string,
): JsonRecord[] {
  const sentDrugs = toRecords(sentRecord[drugListKey])
  if (!KINDS_REPORTING_REMOVED_DRUGS.includes(kind)) return sentDrugs
  const handledDrugIds = [
    ...toText(sentRecord.removeMedicineRecordIds).split(','),
    ...sentDrugs.map((drug) => toText(drug.medicineId)),
  ]
  return [
    ...sentDrugs,
    ...toRecords(storedRecord[drugListKey]).filter(
      ({ medicineId }) => !handledDrugIds.includes(toText(medicineId)),
    ),
  ]
}

/** Returns the `write` function for a kind of visit. It gives the visit and its drugs their identifiers. */
const createVisitWriter =
  (kind: SampleRecordKind, drugList?: string) =>
  (sentRecord: JsonRecord, records: SampleRecords, storedRecord: JsonRecord) => {
    const visitDate = toText(sentRecord.followupDate || sentRecord.visitDate)
    const storedVisitDates = records
      .of(kind, getIdNumber(sentRecord))
      .map((entry) => toText(entry.read().followupDate))
    return {
      ...omitKeys(sentRecord, 'removeMedicineRecordIds'),
      followupDate: visitDate,
      visitId: toText(sentRecord.visitId) || records.newId(),
      examNum: toText(sentRecord.examNum) || `S${records.newId().slice(3, 15)}`,
      addFollowUpTimes: countAdditionalVisits(visitDate, [...new Set([...storedVisitDates, visitDate])]),
      ...(drugList && {
        [drugList]: mergeDrugs(kind, sentRecord, storedRecord, drugList).map((drug) => ({
          ...drug,
          id: toText(drug.id) || records.newId(),
          medicineId: toText(drug.medicineId) || records.newId(),
        })),
      }),
    }
  }

/** The server uses other keys than the devices for these fields of a general visit. */
const SERVER_KEYS_BY_DEVICE_KEY = {
  smokingStatus: 'smoke',
  drinkingStatus: 'drink',
  exerciseFrequency: 'exerciseFreq',
  discomfortSymptoms: 'symptom',
  flupDoc: 'doctorName',
  flupDocId: 'doctorCode',
}

/** Merges the upload into the stored visit, because devices send only some of its fields. */
function toStoredGeneralVisit(
  sentRecord: JsonRecord,
  records: SampleRecords,
  storedRecord: JsonRecord,
): JsonRecord {
  const archive = records.of('archive', getIdNumber(sentRecord))[0]?.read()
  const renamedEntries = Object.entries(SERVER_KEYS_BY_DEVICE_KEY).filter(([name]) =>
    toText(sentRecord[name]),
  )
  return {
    ...storedRecord,
    ...omitKeys(
      createVisitWriter('general')(sentRecord, records, storedRecord),
      'idcard',
      'nextFlupDate',
      ...Object.keys(SERVER_KEYS_BY_DEVICE_KEY),
    ),
    ...Object.fromEntries(renamedEntries.map(([name, serverKey]) => [serverKey, sentRecord[name]])),
    certNumId: getIdNumber(sentRecord),
    followupType: toText(sentRecord.followupType) || '常规随访',
    residentId: archive?.id,
    residentName: archive?.residentName ?? sentRecord.residentName,
  }
}

/** Devices send a day as midnight in UTC. Any other time is converted to China's time zone. */
function formatDayOrTime(sentTime: unknown): string {
  const isoTime = dayjs(Number(sentTime)).toISOString()
  if (isoTime.endsWith('T00:00:00.000Z')) return isoTime.slice(0, 10)
  return dayjs(Number(sentTime)).add(8, 'hour').toISOString().slice(0, 19).replace('T', ' ')
}

function toStoredContract(sentRecord: JsonRecord, records: SampleRecords): JsonRecord {
  return {
    ...omitKeys(sentRecord, 'uploadStatus', 'reason', 'accountDoctor'),
    no: toText(sentRecord.no) || `GR${records.newId().slice(-8)}`,
    contractorId: toText(sentRecord.contractorId) || records.newId(),
    signaTime: formatDayOrTime(sentRecord.signaTime),
    validTermYear: formatDayOrTime(sentRecord.validTermYear),
  }
}

const UPLOAD_DEFINITIONS: Record<string, UploadDefinition> = {
  'checklst/uploadBaseInfo': {
    kind: 'archive',
    lists: ['basicInfoList'],
    shape: { residentName: 'text', 'basicInfoHistoryList?': 'list' },
    knownBy: 'resident',
    write: toStoredArchive,
    answer: addHousehold,
  },
  'contract/appUploadFamform': {
    kind: 'family',
    lists: ['familyList'],
    deviceId: true,
    shape: { headResidentName: 'text', familyMemberList: 'list' },
    knownBy: 'household',
    write: toStoredHousehold,
  },
  'contract/appUploadPerform': {
    kind: 'contract',
    lists: ['perContractFormList'],
    shape: { residentName: 'text', signaTime: 'time', validTermYear: 'time', accountDoctor: 'text' },
    write: toStoredContract,
  },
  'follow/appUploadHyptensFollowUp': {
    kind: 'hypertension',
    lists: ['followUpList'],
    shape: { followupDate: 'day', 'hyptensFollowUpCurdrugstatList?': 'list' },
    write: createVisitWriter('hypertension', 'hyptensFollowUpCurdrugstatList'),
  },
  'follow/appUploadDiabatesFollowUp': {
    kind: 'diabetes',
    lists: ['followUpList'],
    shape: { followupDate: 'day', 'diabatesFollowUpCurdrugstatList?': 'list' },
    write: createVisitWriter('diabetes', 'diabatesFollowUpCurdrugstatList'),
  },
  'follow/appUploadCommonFollowUp': {
    kind: 'general',
    lists: ['dataList'],
    shape: { idcard: 'text', followupDate: 'day', 'nextFollowupDate?': 'day' },
    knownBy: 'day',
    write: toStoredGeneralVisit,
  },
  'follow/appUploadCopdFollowUp': {
    kind: 'copd',
    lists: ['data', 'followUpList'],
    shape: { visitDate: 'day', copdDrugList: 'list', dietaryList: 'list' },
    knownBy: 'day',
    write: createVisitWriter('copd', 'copdFollowUpCurdrugstatList'),
  },
  'follow/appUploadCopdFollowUpActive': {
    kind: 'copdActive',
    lists: ['data'],
    deviceId: true,
    shape: { visitDate: 'day', copdDrugList: 'list' },
    write: createVisitWriter('copdActive', 'copdDrugList'),
  },
  'copd/appUploadCopdQuestionnaire': { kind: 'copdScreening', lists: ['data'], deviceId: true },
  'follow/appUploadHyptensFirsVis': {
    kind: 'hypertensionArchive',
    lists: ['hyptensFirsVisList'],
    shape: { hyptensFirsVisDiaList: 'list' },
    knownBy: 'resident',
  },
  'follow/appUploadDiabatesFirsVis': {
    kind: 'diabetesArchive',
    lists: ['diabatesFirsVisList'],
    knownBy: 'resident',
  },
  'copd/appUploadCopdProfile': {
    kind: 'copdArchive',
    lists: ['dataList', 'data', 'copdProfileList'],
    knownBy: 'resident',
  },
  'pc/checklst/appUploadHealthDataOnce': {
    kind: 'checkup',
    lists: ['pushDatas'],
    deviceId: true,
    knownBy: 'exam',
    write: (sentRecord, records, storedRecord) => ({
      ...sentRecord,
      barcodeNum: getOrCreateBarcode(sentRecord, records, storedRecord),
    }),
  },
  'pc/checklst/appUploadChineseMedicineDataOnce': {
    kind: 'constitution',
    lists: ['chineseMedicineList'],
    deviceId: true,
  },
  /**
   * Both kinds of exams are sent to one path. `answerRequest` replaces its last part with the key of their list, which
   * tells them apart.
   */
  'pc/checklst/newUrineCheckList': {
    kind: 'urineTest',
    lists: ['newUrineCheckList'],
    deviceId: true,
    shape: { barcodeNum: 'text' },
    knownBy: 'barcode',
  },
  'pc/checklst/newElectrocardiogramList': {
    kind: 'ecg',
    lists: ['newElectrocardiogramList'],
    deviceId: true,
    shape: { barcodeNum: 'text' },
    knownBy: 'barcode',
  },
  'tcmset/uploadTcmSetFollowUp': {
    kind: 'dietary',
    lists: ['dataList'],
    deviceId: true,
    shape: { orderDate: 'day' },
  },
}

/** Returns the message if the server is to refuse this resident's record. */
export type GetRefusalMessage = (certNumId: string) => string | undefined

/** Returns one result for each record, in the same order, or undefined if the path takes no uploads. */
export function receiveUpload(
  path: string,
  body: JsonRecord,
  records: SampleRecords,
  getRefusalMessage: GetRefusalMessage,
): JsonRecord[] | undefined {
  const definition = UPLOAD_DEFINITIONS[path]
  if (!definition) return undefined
  const { kind, lists, deviceId, shape, knownBy, write, answer } = definition
  const sentRecords = lists.map((name) => body[name]).find(Array.isArray)
  if (!sentRecords) throw new RequestError(400, `缺少参数 ${lists[0]}`)
  if (deviceId && body.deviceId === undefined) throw new RequestError(400, '缺少参数 deviceId')

  const sendingDoctor = users.find(({ account }) => account === body.account)?.doctorInfo
  return toRecords(sentRecords).map((sentRecord) => {
    const certNumId = getIdNumber(sentRecord)
    const hasValidIdentity = validIdCard(certNumId) || (knownBy === 'barcode' && !certNumId)
    const failMsg =
      getRefusalMessage(certNumId) ??
      (hasValidIdentity ? findShapeError(sentRecord, shape) : '身份证号码不正确')
    const { followupDate, barcodeNum } = sentRecord
    if (failMsg) return { code: '1', failMsg, data: { certNumId, followupDate, barcodeNum, failMsg } }

    const getResidentEntries = () => records.of(kind, certNumId)
    const sentId = toText(sentRecord.itemId || sentRecord.id)
    const storedEntry =
      records.get(kind, sentId) ??
      // A new record that is sent again still has the device's identifier.
      getResidentEntries().find((entry) => sentId && entry.sentAs === sentId) ??
      (knownBy && getResidentEntries().find((entry) => MATCH_CHECKS[knownBy](sentRecord, entry.read())))
    const id = storedEntry?.id ?? records.newId()
    const storedRecord = storedEntry?.read() ?? {}
    const record = {
      ...(write ? write(sentRecord, records, storedRecord) : sentRecord),
      id,
      versionNo: Number(storedRecord.versionNo ?? 0) + 1,
      inputter: toText(sentRecord.inputter) || sendingDoctor?.name,
      inputterId: toText(sentRecord.inputterId) || sendingDoctor?.doctorNo,
      updateTime: dayjs().format('YYYY-MM-DD HH:mm:ss'),
    }
    records.put(kind, id, certNumId, record, storedEntry?.sentAs ?? sentId)
    return { code: '0', failMsg: '', data: answer ? answer(record, records) : record }
  })
}
