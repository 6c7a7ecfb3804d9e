/** Stores a visit. A resident has one visit of a kind a day, so a second one that day changes the first. */
import { getCompeleteData } from '@/common/completeness'
import { dayToTime } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import type { Form, FormRecord } from '@/forms/types'
import type { VisitKind } from './kind'
import { SERVER_KEYS } from './open-visit'
import { findSameDayFollowUpRecordId } from './same-day'
import { formOf, visitWithId } from './stored-visits'

export interface SavedVisit {
  id: number
  record: FormRecord
  /** There was a visit on that day already, which now holds these values. */
  isMerged: boolean
}

const text = (value: unknown) => String(value ?? '')

async function divisionOf(certNumId: string): Promise<string> {
  try {
    const condition = `certNumId = ? AND ${notDeletedCondition()}`
    const [profile] = await findModel<{ divisionId: string | null }>('profile', condition, [certNumId])
    return text(profile?.divisionId)
  } catch (error) {
    console.warn('读取网格失败', error)
    return ''
  }
}

/** The server knows the stored visit by these; other values would make it a second one there. */
async function serverKeysOf(id: number): Promise<FormRecord> {
  const stored = await visitWithId(id)
  const form = (stored && formOf(stored)) ?? {}
  return Object.fromEntries(SERVER_KEYS.map((key) => [key, form[key] ?? '']))
}

export async function saveVisit(kind: VisitKind, form: Form, id: number | undefined): Promise<SavedVisit> {
  const certNumId = text(form.record.certNumId)
  const record: FormRecord = {
    ...form.record,
    compeleteRate: getCompeleteData(form.record, kind.completeness, form.droppedKeys()),
    divisionId: text(form.record.divisionId) || (await divisionOf(certNumId)),
  }
  const followupDate = dayToTime(text(record.followupDate), 'utc') ?? Date.now()
  const rowOf = (data: FormRecord) => ({
    certNumId,
    residentName: text(record.residentName),
    followupDate,
    nextFlupDate: dayToTime(text(record.nextFlupDate), 'utc') ?? '',
    compeleteRate: text(record.compeleteRate),
    reason: '',
    uploadStatus: '未上传',
    syncOrphanRevertedToNotUploadedAt: null,
    type: kind.type,
    divisionId: text(record.divisionId),
    lastTime: Date.now(),
    data: JSON.stringify(data),
  })

  return runInTransaction(async (tx) => {
    const lookup = { followUpTableName: 'followUp', certNumId, followupDateMillis: followupDate } as const
    const sameDay = id ?? (await findSameDayFollowUpRecordId({ ...lookup, followUpType: kind.type }))
    if (sameDay === '') {
      const newId = generateLocalRowId()
      await tx.addModel('followUp', { id: newId, ...rowOf(record) })
      return { id: newId, record, isMerged: false }
    }
    const isMerged = id === undefined
    const data = isMerged ? { ...record, ...(await serverKeysOf(sameDay)) } : record
    const changed = await tx.editModel('followUp', 'id = ?', rowOf(data), [sameDay])
    if (!changed) throw new Error('这条随访已不存在，可能已被删除')
    return { id: sameDay, record: data, isMerged }
  })
}
