/** Stores a visit. A resident has one visit of a kind a day, so a second one that day changes the first. */
import { getCompeleteData } from '@/common/completeness'
import { dayToTime } from '@/common/dates'
import { errorText } from '@/common/errors'
import { generateLocalRowId } from '@/common/row-id'
import { sqlModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import type { Form, FormRecord } from '@/forms/types'
import type { VisitKind } from './kind'
import { findSameDayFollowUpRecordId } from './same-day'
import { formOf, visitWithId } from './stored-visits'

export interface SavedVisit {
  id: number
  /** What the visit got by being saved; the form goes on with it. */
  given: FormRecord
  /** There was a visit on that day already, which now holds these values. */
  isMerged: boolean
}

const text = (value: unknown) => String(value ?? '')

/** By these the server knows one particular visit. */
const SERVER_KEYS = ['id', 'visitId', 'examNum', 'versionNo', 'inputter', 'inputterId']

const medicineIds = (drugs: unknown): string[] =>
  Array.isArray(drugs) ? drugs.flatMap((drug) => drug?.medicineId || []).map(String) : []

/**
 * The stored visit keeps what the server calls it, and a new one has no such names yet, whatever the form brings
 * along from another visit or from before an upload. The server deletes its rows for the drugs that are gone when
 * it hears of them with the next upload.
 */
function serverValues({ medication, blank }: VisitKind, record: FormRecord, stored: FormRecord): FormRecord {
  const kept = medicineIds(record[medication])
  const removed = medicineIds(stored[medication]).filter((id) => !kept.includes(id))
  return {
    ...Object.fromEntries(SERVER_KEYS.map((key) => [key, stored[key] ?? blank[key] ?? ''])),
    removeMedicineRecordIds: [text(stored.removeMedicineRecordIds), ...removed.map((id) => `${id},`)].join(
      '',
    ),
  }
}

/** A second visit on one day was begun without the pictures that the first one has. */
const keptPictures = (keys: readonly string[], record: FormRecord, stored: FormRecord): FormRecord =>
  Object.fromEntries(keys.flatMap((key) => (!record[key] && stored[key] ? [[key, stored[key]]] : [])))

/** The archive knows the grid, and the name that belongs to an ID number which was typed a moment ago. */
async function fromArchive({ certNumId, residentName }: FormRecord): Promise<FormRecord> {
  try {
    const [archive] = await sqlModel<FormRecord>(
      `SELECT divisionId, residentName FROM profile WHERE certNumId = ? AND ${notDeletedCondition()}`,
      [certNumId],
    )
    return { divisionId: text(archive?.divisionId), residentName: archive?.residentName || residentName }
  } catch (error) {
    console.warn('读取网格失败', errorText(error))
    return { divisionId: '' }
  }
}

async function visitOnSameDay(kind: VisitKind, certNumId: string, followupDateMillis: number) {
  try {
    const lookup = { followUpTableName: 'followUp', certNumId, followupDateMillis } as const
    return (await findSameDayFollowUpRecordId({ ...lookup, followUpType: kind.type })) || undefined
  } catch (error) {
    console.warn('查找当日随访失败', errorText(error))
    return undefined
  }
}

export async function saveVisit(kind: VisitKind, form: Form, id: number | undefined): Promise<SavedVisit> {
  const typed = { ...form.record }
  const given: FormRecord = {
    compeleteRate: getCompeleteData(typed, kind.completeness, form.droppedKeys()),
    ...(!typed.divisionId && (await fromArchive(typed))),
  }
  const record = { ...typed, ...given }
  const certNumId = text(record.certNumId)
  const followupDate = dayToTime(text(record.followupDate), 'utc') ?? Date.now()

  return runInTransaction(async (tx) => {
    const knownId = id ?? (await visitOnSameDay(kind, certNumId, followupDate))
    const stored = knownId === undefined ? undefined : await visitWithId(knownId)
    if (id !== undefined && !stored) throw new Error('这条随访已不存在，可能已被删除')

    const isMerged = id === undefined && !!stored
    const storedForm = (stored && formOf(stored)) ?? {}
    const fromStored = {
      ...serverValues(kind, record, storedForm),
      ...(isMerged && keptPictures(['photo', kind.signature], record, storedForm)),
    }
    const row = {
      certNumId,
      residentName: text(record.residentName),
      followupDate,
      nextFlupDate: dayToTime(text(record.nextFlupDate), 'utc') ?? Date.now(),
      compeleteRate: text(record.compeleteRate),
      reason: '',
      uploadStatus: '未上传',
      syncOrphanRevertedToNotUploadedAt: null,
      type: kind.type,
      divisionId: text(record.divisionId),
      lastTime: Date.now(),
      data: JSON.stringify({ ...record, ...fromStored }),
    }
    const savedId = stored ? Number(stored.id) : generateLocalRowId()
    if (stored) await tx.editModel('followUp', 'id = ?', row, [savedId])
    else await tx.addModel('followUp', { id: savedId, ...row })
    return { id: savedId, given: { ...given, ...fromStored }, isMerged }
  })
}
