/** Stores a visit. A resident has one visit of a kind a day, so a second one that day adds to the first. */
import { getCompeleteData } from '@/common/completeness'
import { dayToTime, today } from '@/common/dates'
import { errorText } from '@/common/errors'
import { isSameIdNumber } from '@/common/id-card'
import { generateLocalRowId } from '@/common/row-id'
import { runInTransaction } from '@/database/write-queue'
import type { Form, FormRecord } from '@/forms/types'
import { findArchive } from '@/records/archive'
import { joinRows, joinVisit } from './join-visits'
import type { VisitKind } from './kind'
import { VisitRefusal } from './refusal'
import { findSameDayFollowUpRecordId } from './same-day'
import { dayOf, formOf, type StoredVisit, visitWithId } from './stored-visits'

export interface OpenVisit {
  /** The row that a save changes; none yet for a new visit. */
  id?: number
  /** The visit as it was opened or last saved. */
  record: FormRecord
}

export interface SavedVisit {
  id: number
  /** What the visit got by being saved; the form goes on with it. */
  given: FormRecord
  /** There was a visit on that day already, which now holds these values, too. */
  isMerged: boolean
}

const text = (value: unknown) => String(value ?? '')

/** By these the server knows one particular visit. */
const SERVER_KEYS = ['id', 'visitId', 'examNum', 'versionNo', 'inputter', 'inputterId']

/**
 * The stored visit keeps what the server calls it, and a new one has no such names yet, whatever the form brings
 * along from another visit or from before an upload.
 */
const serverValues = ({ blank }: VisitKind, stored: FormRecord): FormRecord =>
  Object.fromEntries(SERVER_KEYS.map((key) => [key, stored[key] ?? blank[key] ?? '']))

/** The server deletes its rows for the drugs that are gone when it hears of them with the next upload. */
function drugs({ medication }: VisitKind, now: FormRecord, stored: FormRecord, seen: FormRecord): FormRecord {
  const list = { stored: stored[medication], seen: seen[medication], now: now[medication] }
  const { rows, removed } = joinRows(list)
  const ids = removed.flatMap(({ medicineId }) => (medicineId ? `${medicineId},` : []))
  return {
    [medication]: rows,
    removeMedicineRecordIds: text(stored.removeMedicineRecordIds) + ids.join(''),
  }
}

/** The archive knows the grid, and the name that belongs to an ID number which was typed a moment ago. */
async function fromArchive({ certNumId, residentName }: FormRecord): Promise<FormRecord> {
  try {
    const archive = await findArchive(certNumId)
    return { divisionId: text(archive?.divisionId), residentName: archive?.residentName || residentName }
  } catch (error) {
    console.warn('读取网格失败', errorText(error))
    return { divisionId: '' }
  }
}

async function visitOnSameDay(kind: VisitKind, record: FormRecord, followupDate: number, besides?: number) {
  try {
    const found = await findSameDayFollowUpRecordId({
      followUpTableName: 'followUp',
      certNumId: text(record.certNumId),
      followupDateMillis: followupDate,
      followUpType: kind.type,
      excludeRecordId: besides,
    })
    return found || undefined
  } catch (error) {
    console.warn('查找当日随访失败', errorText(error))
    return undefined
  }
}

/** Two visits of one day would become one on the server, so a stored visit can't move to a day that has another. */
async function refuseTakenDay(kind: VisitKind, visit: StoredVisit, record: FormRecord, followupDate: number) {
  const hasMoved =
    dayOf(visit.followupDate) !== dayOf(followupDate) || !isSameIdNumber(visit.certNumId, record.certNumId)
  if (hasMoved && (await visitOnSameDay(kind, record, followupDate, Number(visit.id)))) {
    throw new VisitRefusal('该日期已存在随访记录，请修改随访日期')
  }
}

/** The columns beside the record, by which lists find it. */
const columnsOf = (kind: VisitKind, record: FormRecord, followupDate: number) => ({
  certNumId: text(record.certNumId),
  residentName: text(record.residentName),
  followupDate,
  nextFlupDate: dayToTime(text(record.nextFlupDate), 'utc') ?? null,
  compeleteRate: text(record.compeleteRate),
  reason: '',
  uploadStatus: '未上传',
  syncOrphanRevertedToNotUploadedAt: null,
  type: kind.type,
  divisionId: text(record.divisionId),
  lastTime: Date.now(),
})

export async function saveVisit(kind: VisitKind, form: Form, open: OpenVisit): Promise<SavedVisit> {
  const typed = { ...form.record }
  const now = { ...typed, ...(!typed.divisionId && (await fromArchive(typed))) }
  const followupDate = dayToTime(text(now.followupDate) || today(), 'utc') ?? Date.now()

  return runInTransaction(async (tx) => {
    const id = open.id ?? (await visitOnSameDay(kind, now, followupDate))
    const visit = id === undefined ? undefined : await visitWithId(id)
    if (open.id !== undefined) {
      if (!visit) throw new VisitRefusal('保存失败:这条随访已不存在，可能已被删除')
      await refuseTakenDay(kind, visit, now, followupDate)
    }

    const isMerged = open.id === undefined && !!visit
    const stored = (visit && formOf(visit)) ?? {}
    const record: FormRecord = {
      ...(isMerged ? joinVisit(stored, now, ['dietaryList']) : now),
      ...drugs(kind, now, stored, isMerged ? {} : open.record),
      ...serverValues(kind, stored),
    }
    record.compeleteRate = getCompeleteData(record, kind.completeness, form.droppedKeys())

    const row = { ...columnsOf(kind, record, followupDate), data: JSON.stringify(record) }
    const savedId = visit ? Number(visit.id) : generateLocalRowId()
    if (visit) await tx.editRow('followUp', savedId, row)
    else await tx.addModel('followUp', { id: savedId, ...row })
    const given = Object.entries(record).filter(([key, value]) => value !== typed[key])
    return { id: savedId, given: Object.fromEntries(given), isMerged }
  })
}
