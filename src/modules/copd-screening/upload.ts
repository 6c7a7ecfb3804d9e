import { uploadCopdScreening } from '@/api/endpoints'
import { createEmptyTexts, createZeroValues } from '@/records/blank'
import type { StoredRecord } from '@/records/stored-record'
import { getResidentKey, pickUsableValues, withRowIdentity } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

const UPLOADED_SCREENING_KEYS = [
  'bmi',
  'height',
  'weight',
  'question1',
  'question2',
  'question3',
  'question4',
  'question5',
  'question6',
  'question7',
]

/** Returns only the keys that the server reads. Missing answers become empty texts, but the answer 0 stays. */
const mapCopdScreeningUploadData = (form: StoredRecord): StoredRecord => ({
  ...createEmptyTexts('data', 'failMsg', 'modStat', 'tenantId'),
  ...createZeroValues('createDept', 'createUser', 'isDeleted', 'updateUser'),
  ...Object.fromEntries(UPLOADED_SCREENING_KEYS.map((key) => [key, form[key] ?? ''])),
  id: form.id || 0,
  certNumId: form.certNumId || '',
  createTime: form.inputDate || '',
  updateTime: form.lastModifyDate || '',
  status: form.status || 0,
})

export const copdScreeningUpload: UploadKind = {
  send: uploadCopdScreening,
  list: 'data',
  toItem: (form, row) => mapCopdScreeningUploadData(withRowIdentity(form, row)),
  keyOf: getResidentKey,
  // Results are matched by their position, because a resident can have several screenings.
  keepsOrder: true,
  ifUnanswered: 'send-again',
  takeOver: (server) => pickUsableValues(server, ['id', 'versionNo', 'inputter', 'inputterId']),
}
