import { formatTime } from '@/common/dates'
import { unflatten } from '@/common/flatten'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { addModel, editModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import type { FormRecord } from '@/forms/types'
import { checkupSections } from '@/records/checkup'

/** Stored whole, and to be uploaded again. Answers its row's id. */
export async function saveCheckup(record: FormRecord, stored?: number): Promise<number> {
  const parts = unflatten(record)
  const row = {
    certNumId: text(record.certNumId),
    residentName: text(record.residentName),
    reason: '',
    statusName: '未上传',
    ...Object.fromEntries(checkupSections.map((section) => [section, JSON.stringify(parts[section])])),
  }
  if (stored !== undefined) {
    const found = await editModel('pushDatas', `id = ? AND ${notDeletedCondition()}`, row, [stored])
    if (!found) throw new Error('这份体检已不存在，可能已被删除')
    return stored
  }
  const id = generateLocalRowId()
  const now = Math.floor(Date.now() / 1000) * 1000
  await addModel('pushDatas', {
    id,
    ...row,
    examDate: formatTime(now),
    examDateTamp: now,
    barcodeNum: text(record.barcodeNum),
    hx: null,
    sex: '',
    age: '',
    infoNum: '',
  })
  return id
}
