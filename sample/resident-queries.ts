/** Handles queries about single residents. */
import { createCheckupRecord } from './data/checkups'
import type { RequestHandler } from './downloads'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './request-error'

/** Returns the resident's latest record, according to the date in `dateKey`. */
function findLatestRecord(
  records: SampleRecords,
  kind: SampleRecordKind,
  certNumId: string,
  dateKey: string,
) {
  // Sorting works on the new array that `map` builds, so the list cached in SampleRecords keeps
  // its order. Dates are compared as text, the newest first. Of several records with the same
  // date, the one stored first wins, and a resident without records gives undefined.
  return records
    .of(kind, certNumId)
    .map((entry) => entry.read())
    .sort((a, b) => String(b[dateKey]).localeCompare(String(a[dateKey])))[0]
}

/** The records that a reply about one resident contains, each with its type and key there. */
const PULLED_RECORDS: [type: number, name: string, kind: SampleRecordKind, dateKey: string, label: string][] =
  [
    [1, 'basicInfoVO', 'archive', 'updateTime', '个人档案'],
    [2, 'hyptensFollowUpVO', 'hypertension', 'followupDate', '高血压随访'],
    [3, 'diabatesFollowUpVO', 'diabetes', 'followupDate', '糖尿病随访'],
  ]

/**
 * `answerRequest` looks up a path here if `downloadHandlers` has no entry for it. A handler that
 * finds nothing returns an empty list, because undefined would become a 404 error.
 */
export const residentQueryHandlers: Record<string, RequestHandler> = {
  'publichealth/suifang'({ certNumIds }, records) {
    if (!Array.isArray(certNumIds) || !certNumIds.length) throw new RequestError(400, '缺少参数 certNumIds')
    const [certNumId] = certNumIds
    // A resident with an archive and one hypertension visit gets two entries, of types 1 and 2. A
    // missing visit is left out, whereas a missing archive gets an entry of its own with code 404.
    return PULLED_RECORDS.flatMap(([type, name, kind, dateKey, label]) => {
      const record = findLatestRecord(records, kind, String(certNumId), dateKey)
      if (record) return [{ code: 200, msg: '查询成功', body: { type, [name]: record } }]
      return type === 1 ? [{ code: 404, msg: `没有${label}`, body: { type } }] : []
    })
  },

  'tj/fetchBodyCheck'({ phyExamDateGe, phyExamDateLe, ip }, records) {
    if (!phyExamDateGe || !phyExamDateLe || !ip) throw new RequestError(400, '缺少体检日期或 IP')
    // Dates are compared as text, and a check-up on the first or last day of the range is
    // included.
    return records.residents.flatMap((resident) => {
      const lastCheckup = createCheckupRecord(resident)
      if (
        !lastCheckup ||
        lastCheckup.date < String(phyExamDateGe) ||
        lastCheckup.date > String(phyExamDateLe)
      )
        return []
      return {
        certNumId: resident.certNumId,
        followupDate: lastCheckup.date,
        ...lastCheckup.measurements,
        checkListMainDrugUseList: lastCheckup.drugs,
        basicInfoVO: findLatestRecord(records, 'archive', resident.certNumId, 'updateTime'),
      }
    })
  },

  'download/check'({ certNumId }, records) {
    // An uploaded check-up takes precedence over the generated one, whatever their dates.
    const uploadedCheckup = findLatestRecord(records, 'checkup', String(certNumId), 'examDate')
    if (uploadedCheckup)
      return [{ checkDate: uploadedCheckup.examDate, manaDoctor: uploadedCheckup.inputter }]
    const resident = records.residents.find((one) => one.certNumId === certNumId)
    const lastCheckup = resident && createCheckupRecord(resident)
    return lastCheckup ? [{ checkDate: lastCheckup.date, manaDoctor: lastCheckup.doctorName }] : []
  },

  'download/tcm'({ certNumId }, records) {
    const uploadedRecord = findLatestRecord(records, 'constitution', String(certNumId), 'assesTime')
    if (uploadedRecord)
      return [{ registerDate: uploadedRecord.assesTime, registerDoctorName: uploadedRecord.assesDoc }]
    const resident = records.residents.find((one) => one.certNumId === certNumId)
    // The generated check-up counts only from the age of 65: at 64 the reply is an empty list. An
    // uploaded record was already returned above, at whatever age.
    const lastCheckup = resident && resident.age >= 65 && createCheckupRecord(resident)
    return lastCheckup ? [{ registerDate: lastCheckup.date, registerDoctorName: lastCheckup.doctorName }] : []
  },
}
