/** What devices ask about single residents. */
import { createCheckupRecord } from './data/checkups'
import type { RequestHandler } from './downloads'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './refusal'

/** The resident's latest record by a date of its own. */
function latest(records: SampleRecords, kind: SampleRecordKind, certNumId: string, dateKey: string) {
  return records
    .of(kind, certNumId)
    .map((entry) => entry.read())
    .sort((a, b) => String(b[dateKey]).localeCompare(String(a[dateKey])))[0]
}

/** Each part of a resident's data under the name that its form has there. */
const PARTS: [type: number, name: string, kind: SampleRecordKind, dateKey: string, label: string][] = [
  [1, 'basicInfoVO', 'archive', 'updateTime', '个人档案'],
  [2, 'hyptensFollowUpVO', 'hypertension', 'followupDate', '高血压随访'],
  [3, 'diabatesFollowUpVO', 'diabetes', 'followupDate', '糖尿病随访'],
]

export const residentQueries: Record<string, RequestHandler> = {
  'publichealth/suifang'({ certNumIds }, records) {
    if (!Array.isArray(certNumIds) || !certNumIds.length) throw new RequestError(400, '缺少参数 certNumIds')
    const [certNumId] = certNumIds
    return PARTS.flatMap(([type, name, kind, dateKey, label]) => {
      const form = latest(records, kind, String(certNumId), dateKey)
      if (form) return [{ code: 200, msg: '查询成功', body: { type, [name]: form } }]
      return type === 1 ? [{ code: 404, msg: `没有${label}`, body: { type } }] : []
    })
  },

  'tj/fetchBodyCheck'({ phyExamDateGe, phyExamDateLe, ip }, records) {
    if (!phyExamDateGe || !phyExamDateLe || !ip) throw new RequestError(400, '缺少体检日期或 IP')
    return records.people.flatMap((person) => {
      const last = createCheckupRecord(person)
      if (!last || last.date < String(phyExamDateGe) || last.date > String(phyExamDateLe)) return []
      return {
        certNumId: person.certNumId,
        followupDate: last.date,
        ...last.measurements,
        checkListMainDrugUseList: last.drugs,
        basicInfoVO: latest(records, 'archive', person.certNumId, 'updateTime'),
      }
    })
  },

  'download/check'({ certNumId }, records) {
    const uploaded = latest(records, 'checkup', String(certNumId), 'examDate')
    if (uploaded) return [{ checkDate: uploaded.examDate, manaDoctor: uploaded.inputter }]
    const person = records.people.find((one) => one.certNumId === certNumId)
    const last = person && createCheckupRecord(person)
    return last ? [{ checkDate: last.date, manaDoctor: last.doctorName }] : []
  },

  'download/tcm'({ certNumId }, records) {
    const uploaded = latest(records, 'constitution', String(certNumId), 'assesTime')
    if (uploaded) return [{ registerDate: uploaded.assesTime, registerDoctorName: uploaded.assesDoc }]
    const person = records.people.find((one) => one.certNumId === certNumId)
    const last = person && person.age >= 65 && createCheckupRecord(person)
    return last ? [{ registerDate: last.date, registerDoctorName: last.doctorName }] : []
  },
}
