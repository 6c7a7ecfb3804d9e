/** What devices send: every record is kept, and answered with what the server made of it. */
import dayjs from 'dayjs'
import { validIdCard } from '@/common/id-card'
import { users } from './data/staff'
import { countAdditionalVisits } from './data/visits'
import { toStoredHousehold, withHousehold } from './households'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './refusal'
import { type JsonRecord, omitKeys, toRecords, toText } from './values'

interface Upload {
  kind: SampleRecordKind
  /** The names under which devices send the list of records. */
  lists: string[]
  /** All devices say which one they are; elsewhere some don't. */
  deviceId?: true
  /** Members without which a record is refused; those with a question mark may be missing. */
  shape?: Record<string, keyof typeof SHAPES>
  /** How a record is known that comes without the server's identifier. Others are new then. */
  knownBy?: keyof typeof SAME
  /** Turns what devices send into what the server holds; `known` is the record that it replaces. */
  write?: (item: JsonRecord, records: SampleRecords, known: JsonRecord) => JsonRecord
  /** Turns what the server holds into the answer. */
  answer?: (record: JsonRecord, records: SampleRecords) => JsonRecord
}

const SHAPES = {
  text: (value: unknown) => typeof value === 'string' && value.trim() !== '',
  day: (value: unknown) => /^\d{4}-\d\d-\d\d$/.test(toText(value)) && dayjs(toText(value)).isValid(),
  /** Milliseconds. */
  time: (value: unknown) => typeof value === 'number',
  list: Array.isArray,
}

function faultOf(item: JsonRecord, shape: Upload['shape'] = {}): string {
  for (const [member, kind] of Object.entries(shape)) {
    const name = member.replace('?', '')
    const value = item[name]
    if (toText(value) === '' && kind !== 'list') {
      if (name === member) return `${name} 不能为空`
    } else if ((value !== undefined || name === member) && !SHAPES[kind](value)) return `${name} 的格式不正确`
  }
  return ''
}

/** Whether a record of the same resident is the one that comes. */
const SAME = {
  resident: () => true,
  day: (item: JsonRecord, known: JsonRecord) =>
    toText(known.followupDate) === toText(item.followupDate || item.visitDate),
  exam: (item: JsonRecord, known: JsonRecord) => known.examDate === item.examDate,
  barcode: (item: JsonRecord, known: JsonRecord) => known.barcodeNum === item.barcodeNum,
  /** A head can have several. */
  household: (item: JsonRecord, known: JsonRecord) => known.houseNum === item.houseNum,
}

const ownerOf = (item: JsonRecord) => toText(item.certNumId || item.idcard || item.headCertNum)

const barcodeOf = (item: JsonRecord, records: SampleRecords, known: JsonRecord) =>
  toText(item.barcodeNum || known.barcodeNum) || `8${records.newId().slice(-11)}`

const archive = (item: JsonRecord, records: SampleRecords, known: JsonRecord): JsonRecord => ({
  ...item,
  infoNum: toText(item.infoNum || known.infoNum) || `${toText(item.divisionId)}${records.newId().slice(-5)}`,
  barcodeNum: barcodeOf(item, records, known),
})

/** Of these visits, a drug that is no longer listed goes only when the device reports it as removed. */
const REPORTING_REMOVED = ['hypertension', 'diabetes']

function drugsOf(kind: SampleRecordKind, item: JsonRecord, known: JsonRecord, list: string): JsonRecord[] {
  const sent = toRecords(item[list])
  if (!REPORTING_REMOVED.includes(kind)) return sent
  const settled = [
    ...toText(item.removeMedicineRecordIds).split(','),
    ...sent.map((drug) => toText(drug.medicineId)),
  ]
  return [
    ...sent,
    ...toRecords(known[list]).filter(({ medicineId }) => !settled.includes(toText(medicineId))),
  ]
}

/** A visit gets numbers of its own, and so do its drugs. */
const visit =
  (kind: SampleRecordKind, drugList?: string) =>
  (item: JsonRecord, records: SampleRecords, known: JsonRecord) => {
    const date = toText(item.followupDate || item.visitDate)
    const dates = records.of(kind, ownerOf(item)).map((entry) => toText(entry.read().followupDate))
    return {
      ...omitKeys(item, 'removeMedicineRecordIds'),
      followupDate: date,
      visitId: toText(item.visitId) || records.newId(),
      examNum: toText(item.examNum) || `S${records.newId().slice(3, 15)}`,
      addFollowUpTimes: countAdditionalVisits(date, [...new Set([...dates, date])]),
      ...(drugList && {
        [drugList]: drugsOf(kind, item, known, drugList).map((drug) => ({
          ...drug,
          id: toText(drug.id) || records.newId(),
          medicineId: toText(drug.medicineId) || records.newId(),
        })),
      }),
    }
  }

/** The server has names of its own for some fields of a general visit. */
const GENERAL_NAMES = {
  smokingStatus: 'smoke',
  drinkingStatus: 'drink',
  exerciseFrequency: 'exerciseFreq',
  discomfortSymptoms: 'symptom',
  flupDoc: 'doctorName',
  flupDocId: 'doctorCode',
}

/** Devices send a part of it. */
function generalVisit(item: JsonRecord, records: SampleRecords, known: JsonRecord): JsonRecord {
  const resident = records.of('archive', ownerOf(item))[0]?.read()
  const renamed = Object.entries(GENERAL_NAMES).filter(([name]) => toText(item[name]))
  return {
    ...known,
    ...omitKeys(
      visit('general')(item, records, known),
      'idcard',
      'nextFlupDate',
      ...Object.keys(GENERAL_NAMES),
    ),
    ...Object.fromEntries(renamed.map(([name, ours]) => [ours, item[name]])),
    certNumId: ownerOf(item),
    followupType: toText(item.followupType) || '常规随访',
    residentId: resident?.id,
    residentName: resident?.residentName ?? item.residentName,
  }
}

/** Devices send a day as its midnight in UTC; any other time is told as China's clocks show it. */
function dayOrTime(sent: unknown): string {
  const time = dayjs(Number(sent)).toISOString()
  if (time.endsWith('T00:00:00.000Z')) return time.slice(0, 10)
  return dayjs(Number(sent)).add(8, 'hour').toISOString().slice(0, 19).replace('T', ' ')
}

function personalContract(item: JsonRecord, records: SampleRecords): JsonRecord {
  return {
    ...omitKeys(item, 'uploadStatus', 'reason', 'accountDoctor'),
    no: toText(item.no) || `GR${records.newId().slice(-8)}`,
    contractorId: toText(item.contractorId) || records.newId(),
    signaTime: dayOrTime(item.signaTime),
    validTermYear: dayOrTime(item.validTermYear),
  }
}

const UPLOADS: Record<string, Upload> = {
  'checklst/uploadBaseInfo': {
    kind: 'archive',
    lists: ['basicInfoList'],
    shape: { residentName: 'text', 'basicInfoHistoryList?': 'list' },
    knownBy: 'resident',
    write: archive,
    answer: withHousehold,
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
    write: personalContract,
  },
  'follow/appUploadHyptensFollowUp': {
    kind: 'hypertension',
    lists: ['followUpList'],
    shape: { followupDate: 'day', 'hyptensFollowUpCurdrugstatList?': 'list' },
    write: visit('hypertension', 'hyptensFollowUpCurdrugstatList'),
  },
  'follow/appUploadDiabatesFollowUp': {
    kind: 'diabetes',
    lists: ['followUpList'],
    shape: { followupDate: 'day', 'diabatesFollowUpCurdrugstatList?': 'list' },
    write: visit('diabetes', 'diabatesFollowUpCurdrugstatList'),
  },
  'follow/appUploadCommonFollowUp': {
    kind: 'general',
    lists: ['dataList'],
    shape: { idcard: 'text', followupDate: 'day', 'nextFollowupDate?': 'day' },
    knownBy: 'day',
    write: generalVisit,
  },
  'follow/appUploadCopdFollowUp': {
    kind: 'copd',
    lists: ['data', 'followUpList'],
    shape: { visitDate: 'day', copdDrugList: 'list', dietaryList: 'list' },
    knownBy: 'day',
    write: visit('copd', 'copdFollowUpCurdrugstatList'),
  },
  'follow/appUploadCopdFollowUpActive': {
    kind: 'copdActive',
    lists: ['data'],
    deviceId: true,
    shape: { visitDate: 'day', copdDrugList: 'list' },
    write: visit('copdActive', 'copdDrugList'),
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
    write: (item, records, known) => ({ ...item, barcodeNum: barcodeOf(item, records, known) }),
  },
  'pc/checklst/appUploadChineseMedicineDataOnce': {
    kind: 'constitution',
    lists: ['chineseMedicineList'],
    deviceId: true,
  },
  /** Both come to the client server under one address, told apart by the name of their list. */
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

/** Why the server refuses a resident's record, if it does. */
export type RefuseRecord = (certNumId: string) => string | undefined

/** One result for each record, in the order in which they came. Nothing for a path that takes no uploads. */
export function receiveUpload(
  path: string,
  body: JsonRecord,
  records: SampleRecords,
  refuse: RefuseRecord,
): JsonRecord[] | undefined {
  const upload = UPLOADS[path]
  if (!upload) return undefined
  const { kind, lists, deviceId, shape, knownBy, write, answer } = upload
  const items = lists.map((name) => body[name]).find(Array.isArray)
  if (!items) throw new RequestError(400, `缺少参数 ${lists[0]}`)
  if (deviceId && body.deviceId === undefined) throw new RequestError(400, '缺少参数 deviceId')

  const doctor = users.find(({ account }) => account === body.account)?.doctorInfo
  return toRecords(items).map((item) => {
    const certNumId = ownerOf(item)
    const isNamed = validIdCard(certNumId) || (knownBy === 'barcode' && !certNumId)
    const failMsg = refuse(certNumId) ?? (isNamed ? faultOf(item, shape) : '身份证号码不正确')
    const { followupDate, barcodeNum } = item
    if (failMsg) return { code: '1', failMsg, data: { certNumId, followupDate, barcodeNum, failMsg } }

    const ofResident = () => records.of(kind, certNumId)
    const sentAs = toText(item.itemId || item.id)
    const known =
      records.get(kind, sentAs) ??
      // New records may have an identifier of the device, by which one is known that comes again.
      ofResident().find((entry) => sentAs && entry.sentAs === sentAs) ??
      (knownBy && ofResident().find((entry) => SAME[knownBy](item, entry.read())))
    const id = known?.id ?? records.newId()
    const former = known?.read() ?? {}
    const record = {
      ...(write ? write(item, records, former) : item),
      id,
      versionNo: Number(former.versionNo ?? 0) + 1,
      inputter: toText(item.inputter) || doctor?.name,
      inputterId: toText(item.inputterId) || doctor?.doctorNo,
      updateTime: dayjs().format('YYYY-MM-DD HH:mm:ss'),
    }
    records.put(kind, id, certNumId, record, known?.sentAs ?? sentAs)
    return { code: '0', failMsg: '', data: answer ? answer(record, records) : record }
  })
}
