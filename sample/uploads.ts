/** What devices send: every record is kept, and answered with what the platform made of it. */
import dayjs from 'dayjs'
import { validIdCard } from '@/common/id-card'
import type { Form } from './data'
import { users } from './data/staff'
import { additionalVisits } from './data/visits'
import { withHousehold, writeFamily } from './households'
import type { Kind, Records } from './records'
import { Refusal } from './refusal'
import { rows, text, without } from './values'

interface Upload {
  kind: Kind
  /** The names under which devices send the list of records. */
  lists: string[]
  /** A resident or household has one record of this kind. Others are told apart by their identifier. */
  single?: true
  /** Turns what devices send into what the platform holds; `known` is the record that it replaces. */
  write?: (item: Form, records: Records, known: Form) => Form
  /** Turns what the platform holds into the answer. */
  answer?: (record: Form, records: Records) => Form
}

const ownerOf = (item: Form) => text(item.certNumId || item.idcard || item.headCertNum)

const archive = (item: Form, records: Records, known: Form): Form => ({
  ...item,
  infoNum: text(item.infoNum || known.infoNum) || `${text(item.divisionId)}${records.newId().slice(-5)}`,
  barcodeNum: text(item.barcodeNum || known.barcodeNum) || `8${records.newId().slice(-11)}`,
})

/** A visit gets numbers of its own, and so do its drugs. */
const visit = (kind: Kind, drugList?: string) => (item: Form, records: Records) => {
  const date = text(item.followupDate || item.visitDate)
  const dates = records.of(kind, ownerOf(item)).map((entry) => text(entry.read().followupDate))
  return {
    ...item,
    followupDate: date,
    visitId: text(item.visitId) || records.newId(),
    examNum: text(item.examNum) || `S${records.newId().slice(3, 15)}`,
    addFollowUpTimes: additionalVisits(date, [...new Set([...dates, date])]),
    ...(drugList && {
      [drugList]: rows(item[drugList]).map((drug) => ({
        ...drug,
        id: text(drug.id) || records.newId(),
        medicineId: text(drug.medicineId) || records.newId(),
      })),
    }),
  }
}

/** The platform has names of its own for some fields of a general visit. */
const GENERAL_NAMES = {
  smokingStatus: 'smoke',
  drinkingStatus: 'drink',
  exerciseFrequency: 'exerciseFreq',
  discomfortSymptoms: 'symptom',
  flupDoc: 'doctorName',
  flupDocId: 'doctorCode',
}

function generalVisit(item: Form, records: Records): Form {
  const resident = records.of('archive', ownerOf(item))[0]?.read()
  const renamed = Object.entries(GENERAL_NAMES).filter(([name]) => text(item[name]))
  return {
    ...without(visit('general')(item, records), 'idcard', 'nextFlupDate', ...Object.keys(GENERAL_NAMES)),
    ...Object.fromEntries(renamed.map(([name, ours]) => [ours, item[name]])),
    certNumId: ownerOf(item),
    followupType: text(item.followupType) || '常规随访',
    residentId: resident?.id,
    residentName: resident?.residentName ?? item.residentName,
  }
}

/** Devices send the days of a contract as times. */
function personalContract(item: Form, records: Records): Form {
  const day = (time: unknown) => (typeof time === 'number' ? new Date(time).toISOString().slice(0, 10) : time)
  return {
    ...without(item, 'uploadStatus', 'reason', 'accountDoctor'),
    no: text(item.no) || `GR${records.newId().slice(-8)}`,
    contractorId: text(item.contractorId) || records.newId(),
    signaTime: day(item.signaTime),
    validTermYear: day(item.validTermYear),
  }
}

const UPLOADS: Record<string, Upload> = {
  'checklst/uploadBaseInfo': {
    kind: 'archive',
    lists: ['basicInfoList'],
    single: true,
    write: archive,
    answer: withHousehold,
  },
  'contract/appUploadFamform': { kind: 'family', lists: ['familyList'], single: true, write: writeFamily },
  'contract/appUploadPerform': { kind: 'contract', lists: ['perContractFormList'], write: personalContract },
  'follow/appUploadHyptensFollowUp': {
    kind: 'hypertension',
    lists: ['followUpList'],
    write: visit('hypertension', 'hyptensFollowUpCurdrugstatList'),
  },
  'follow/appUploadDiabatesFollowUp': {
    kind: 'diabetes',
    lists: ['followUpList'],
    write: visit('diabetes', 'diabatesFollowUpCurdrugstatList'),
  },
  'follow/appUploadCommonFollowUp': { kind: 'general', lists: ['dataList'], write: generalVisit },
  'follow/appUploadCopdFollowUp': {
    kind: 'copd',
    lists: ['data', 'followUpList'],
    write: visit('copd', 'copdFollowUpCurdrugstatList'),
  },
  'follow/appUploadCopdFollowUpActive': {
    kind: 'copdActive',
    lists: ['data'],
    write: visit('copdActive', 'copdDrugList'),
  },
  'copd/appUploadCopdQuestionnaire': { kind: 'copdScreening', lists: ['data'] },
  'follow/appUploadHyptensFirsVis': {
    kind: 'hypertensionArchive',
    lists: ['hyptensFirsVisList'],
    single: true,
  },
  'follow/appUploadDiabatesFirsVis': {
    kind: 'diabetesArchive',
    lists: ['diabatesFirsVisList'],
    single: true,
  },
  'copd/appUploadCopdProfile': {
    kind: 'copdArchive',
    lists: ['dataList', 'data', 'copdProfileList'],
    single: true,
  },
  'pc/checklst/appUploadHealthDataOnce': { kind: 'checkup', lists: ['pushDatas'] },
  'pc/checklst/appUploadChineseMedicineDataOnce': { kind: 'constitution', lists: ['chineseMedicineList'] },
  'tcmset/uploadTcmSetFollowUp': { kind: 'dietary', lists: ['dataList'] },
}

/** Why the platform refuses a resident's record, if it does. */
export type RefuseRecord = (certNumId: string) => string | undefined

/** One result for each record, in the order in which they came. Nothing for a path that takes no uploads. */
export function receive(
  path: string,
  body: Form,
  records: Records,
  refuse: RefuseRecord,
): Form[] | undefined {
  const upload = UPLOADS[path]
  if (!upload) return undefined
  const { kind, lists, single, write, answer } = upload
  const items = lists.map((name) => body[name]).find(Array.isArray)
  if (!items) throw new Refusal(400, `缺少参数 ${lists[0]}`)

  const doctor = users.find(({ account }) => account === body.account)?.doctorInfo
  return rows(items).map((item) => {
    const certNumId = ownerOf(item)
    const failMsg = refuse(certNumId) ?? (validIdCard(certNumId) ? '' : '身份证号码不正确')
    if (failMsg) return { code: '1', failMsg, data: { certNumId, followupDate: item.followupDate, failMsg } }

    const known = single ? records.of(kind, certNumId)[0] : records.get(kind, text(item.id))
    const id = known?.id ?? records.newId()
    const former = known?.read() ?? {}
    const record = {
      ...(write ? write(item, records, former) : item),
      id,
      versionNo: Number(former.versionNo ?? 0) + 1,
      inputter: text(item.inputter) || doctor?.name,
      inputterId: text(item.inputterId) || doctor?.doctorNo,
      updateTime: dayjs().format('YYYY-MM-DD HH:mm:ss'),
    }
    records.put(kind, id, certNumId, record)
    return { code: '0', failMsg: '', data: answer ? answer(record, records) : record }
  })
}
