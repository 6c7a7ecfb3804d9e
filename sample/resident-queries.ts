/** Answers queries about single residents. */
import { createCheckupRecord } from './data/checkups'
import type { RequestHandler } from './downloads'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './refusal'

/** Returns the resident's latest record, according to the date in `dateKey`. */
function findLatestRecord(
  records: SampleRecords,
  kind: SampleRecordKind,
  certNumId: string,
  dateKey: string,
) {
  return records
    .of(kind, certNumId)
    .map((entry) => entry.read())
    .sort((a, b) => String(b[dateKey]).localeCompare(String(a[dateKey])))[0]
}

/** The parts of a resident's data, and the key under which the reply contains each one. */
const RESIDENT_DATA_PARTS: [
  type: number,
  name: string,
  kind: SampleRecordKind,
  dateKey: string,
  label: string,
][] = [
  [1, 'basicInfoVO', 'archive', 'updateTime', '个人档案'],
  [2, 'hyptensFollowUpVO', 'hypertension', 'followupDate', '高血压随访'],
  [3, 'diabatesFollowUpVO', 'diabetes', 'followupDate', '糖尿病随访'],
]

export const residentQueryHandlers: Record<string, RequestHandler> = {
  'publichealth/suifang'({ certNumIds }, records) {
    if (!Array.isArray(certNumIds) || !certNumIds.length) throw new RequestError(400, '缺少参数 certNumIds')
    const [certNumId] = certNumIds
    return RESIDENT_DATA_PARTS.flatMap(([type, name, kind, dateKey, label]) => {
      const record = findLatestRecord(records, kind, String(certNumId), dateKey)
      if (record) return [{ code: 200, msg: '查询成功', body: { type, [name]: record } }]
      return type === 1 ? [{ code: 404, msg: `没有${label}`, body: { type } }] : []
    })
  },

  'tj/fetchBodyCheck'({ phyExamDateGe, phyExamDateLe, ip }, records) {
    if (!phyExamDateGe || !phyExamDateLe || !ip) throw new RequestError(400, '缺少体检日期或 IP')
    return records.people.flatMap((person) => {
      const lastCheckup = createCheckupRecord(person)
      if (
        !lastCheckup ||
        lastCheckup.date < String(phyExamDateGe) ||
        lastCheckup.date > String(phyExamDateLe)
      )
        return []
      return {
        certNumId: person.certNumId,
        followupDate: lastCheckup.date,
        ...lastCheckup.measurements,
        checkListMainDrugUseList: lastCheckup.drugs,
        basicInfoVO: findLatestRecord(records, 'archive', person.certNumId, 'updateTime'),
      }
    })
  },

  'download/check'({ certNumId }, records) {
    const uploadedCheckup = findLatestRecord(records, 'checkup', String(certNumId), 'examDate')
    if (uploadedCheckup)
      return [{ checkDate: uploadedCheckup.examDate, manaDoctor: uploadedCheckup.inputter }]
    const person = records.people.find((one) => one.certNumId === certNumId)
    const lastCheckup = person && createCheckupRecord(person)
    return lastCheckup ? [{ checkDate: lastCheckup.date, manaDoctor: lastCheckup.doctorName }] : []
  },

  'download/tcm'({ certNumId }, records) {
    const uploadedRecord = findLatestRecord(records, 'constitution', String(certNumId), 'assesTime')
    if (uploadedRecord)
      return [{ registerDate: uploadedRecord.assesTime, registerDoctorName: uploadedRecord.assesDoc }]
    const person = records.people.find((one) => one.certNumId === certNumId)
    const lastCheckup = person && person.age >= 65 && createCheckupRecord(person)
    return lastCheckup ? [{ registerDate: lastCheckup.date, registerDoctorName: lastCheckup.doctorName }] : []
  },
}
