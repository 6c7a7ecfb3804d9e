import { formatTime } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { addModel, editRow } from '@/database/connection'
import type { FormRecord } from '@/forms/types'
import { checkupSections } from '@/records/checkup'

/** Stored whole, and to be uploaded again. */
export async function saveCheckup(record: FormRecord, id: number | undefined): Promise<void> {
  const parts = unflatten(record)
  const row = {
    certNumId: text(record.certNumId),
    residentName: text(record.residentName),
    reason: '',
    statusName: '未上传',
    ...Object.fromEntries(checkupSections.map((section) => [section, JSON.stringify(parts[section])])),
  }
  if (id !== undefined) {
    if (!(await editRow('pushDatas', id, row))) throw new Error('这份体检已不存在，可能已被删除')
    return
  }
  const now = Math.floor(Date.now() / 1000) * 1000
  await addModel('pushDatas', {
    id: generateLocalRowId(),
    ...row,
    examDate: formatTime(now),
    examDateTamp: now,
    barcodeNum: text(record.barcodeNum),
    hx: null,
    sex: '',
    age: '',
    infoNum: '',
  })
}
