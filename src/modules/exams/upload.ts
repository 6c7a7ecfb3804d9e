import { uploadHealthCheckAuxData } from '@/api/endpoints'
import { isBlank, text } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import type { UploadKind } from '@/upload/types'
import { SERVER_NAMES } from './urine/values'

/** The server knows an examination by its number, so one that was taken is found again when it comes twice. */
const byExam: Pick<UploadKind, 'list' | 'keyOf' | 'ifUnanswered' | 'takeOver'> = {
  list: 'pushDatas',
  keyOf: ({ barcodeNum }) => (isBlank(barcodeNum) ? undefined : `exam:${text(barcodeNum)}`),
  ifUnanswered: 'send-again',
  takeOver: () => ({}),
}

export const urineUpload: UploadKind = {
  ...byExam,
  send: uploadHealthCheckAuxData('newUrineCheckList'),
  toItem: (record) => ({
    ...record,
    ...Object.fromEntries(Object.entries(SERVER_NAMES).map(([key, name]) => [name, record[key] ?? ''])),
  }),
}

const PICTURE = 'data:image/jpg;base64,'

export const ecgUpload: UploadKind = {
  ...byExam,
  send: uploadHealthCheckAuxData('newElectrocardiogramList'),
  toItem: (record): StoredRecord => ({ ...record, pictPath: text(record.pictPath).replace(PICTURE, '') }),
}
