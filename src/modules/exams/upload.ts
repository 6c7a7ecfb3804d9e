import { uploadHealthCheckAuxData } from '@/api/endpoints'
import { isBlank, text } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import { toldByCode } from '@/upload/kind-parts'
import type { UploadKind } from '@/upload/types'

/** The server knows an examination by its number, so one that was taken is found again when it comes twice. */
const byExam: Omit<UploadKind, 'send'> = {
  server: 'pcWebUrl',
  list: 'pushDatas',
  keyOf: ({ barcodeNum }) => (isBlank(barcodeNum) ? undefined : `exam:${text(barcodeNum)}`),
  ifUnanswered: 'send-again',
  readResult: toldByCode,
  takeOver: () => ({}),
}

export const urineUpload: UploadKind = {
  ...byExam,
  send: uploadHealthCheckAuxData('newUrineCheckList'),
}

const PICTURE = 'data:image/jpg;base64,'
export const VERDICTS: Partial<Record<string, string>> = { 1: '正常', 2: '异常' }

export const ecgUpload: UploadKind = {
  ...byExam,
  send: uploadHealthCheckAuxData('newElectrocardiogramList'),
  toItem({ electrocardiogramResult: code, ...record }): StoredRecord {
    const electrocardiogramResultName = VERDICTS[text(code)]
    return {
      ...record,
      ...(!isBlank(code) && { electrocardiogramResult: code }),
      ...(electrocardiogramResultName && { electrocardiogramResultName }),
      pictPath: text(record.pictPath).replace(PICTURE, ''),
    }
  },
}
