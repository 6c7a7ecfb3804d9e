import { identity } from '@/records/blank'

/** Whose record it is, and what the server and the application note in it: nothing that a doctor takes over. */
export const RESERVED_FIELDS: ReadonlySet<string> = new Set([
  ...Object.keys(identity),
  ...['id', 'itemId', 'residentId', 'idCard', 'sex', 'specPopClass', 'empiId', 'permanentAdd', 'currentAdd'],
  ...['is_deleted', 'delete_time', 'log_data', 'lastTime', 'uploadStatus', 'reason', 'failMsg', 'modStat'],
  ...['divisionId', 'infoDivisionId', 'divisionName', 'regionCode', 'visitUnit', 'versionNo', 'followupType'],
  ...['compeleteRate', 'compeleteNames', 'firstFollowUp', 'addFollowUpTimes', 'removeMedicineRecordIds'],
  ...['fasBdGluMgRequired', 'posBdGluMgRequired', 'inputter', 'inputterId', 'exam_num', 'visit_id'],
  ...['createName', 'createPer', 'createOrg', 'createOrgName', 'followupDatePlan'],
])
