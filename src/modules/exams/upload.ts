/*
 * Defines how urine tests and ECG records are uploaded. Both share the server, the identity of an
 * item and the reading of the answer, and differ in the list they are sent to. ECG records are
 * also reshaped before sending.
 */
import { createExamUploadCall } from '@/api/endpoints'
import { isBlank, toText } from '@/common/values'
import type { StoredRecord } from '@/records/stored-record'
import { readResultByCode } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

const commonUploadParts: Omit<UploadKind, 'send'> = {
  server: 'pcWebUrl',
  list: 'pushDatas',
  // Number S01 gives "exam:S01", and a blank number gives no key.
  keyOf: ({ barcodeNum }) => (isBlank(barcodeNum) ? undefined : `exam:${toText(barcodeNum)}`),
  // The server identifies exams by their number, so a repeated upload creates no duplicate.
  ifUnanswered: 'send-again',
  readResult: readResultByCode,
  takeOver: () => ({}),
}

export const urineUpload: UploadKind = {
  ...commonUploadParts,
  send: createExamUploadCall('newUrineCheckList'),
}

const DATA_URL_PREFIX = 'data:image/jpg;base64,'
export const ECG_RESULT_TEXTS: Partial<Record<string, string>> = { 1: '正常', 2: '异常' }

export const ecgUpload: UploadKind = {
  ...commonUploadParts,
  send: createExamUploadCall('newElectrocardiogramList'),
  // The code is taken out of the record first, so that a blank one is left out instead of sent
  // empty. Code 1 adds the name "正常", while 3 is sent without a name.
  toItem({ electrocardiogramResult: code, ...record }): StoredRecord {
    const electrocardiogramResultName = ECG_RESULT_TEXTS[toText(code)]
    return {
      ...record,
      ...(!isBlank(code) && { electrocardiogramResult: code }),
      ...(electrocardiogramResultName && { electrocardiogramResultName }),
      pictPath: toText(record.pictPath).replace(DATA_URL_PREFIX, ''),
    }
  },
}
