/** Reads the rows that are to be sent, and holds back those that would do harm on the platform. */
import { isBlank } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { readRecord, type StoredRecord } from '@/records/stored'
import type { RecordKind } from './kinds'
import type { SentRecord } from './write-back'

export interface HeldRow {
  id: number
  /** For the doctor. */
  reason: string
}

interface StoredRow {
  id: number
  itemId: string | number | null
  certNumId: string | null
  followupDate?: string | number | null
  data: string
}

const UNREADABLE = '记录的内容已损坏，无法上传'
const INCOMPLETE = '表单内容不完整，请补填并保存后再上传'
const UNCLEAR = '上次上传没有收到答复，平台上可能已有这条记录，请先同步数据再上传'

/** Without the identifier that the platform gave it, a known record would become a second one there. */
const withServerId = (form: StoredRecord, itemId: StoredRow['itemId']): StoredRecord =>
  isBlank(form.id) && !isBlank(itemId) ? { ...form, id: String(itemId) } : form

/** `unclear` are rows of which the platform may hold a copy that nobody can name. */
export async function readRecords(
  { table, keyOf }: RecordKind,
  ids: readonly number[],
  unclear: readonly number[],
): Promise<{ records: SentRecord[]; held: HeldRow[] }> {
  const rows = await findModel<StoredRow>(table, `id ${IN_LIST} AND ${notDeletedCondition()}`, [ids])
  const records: SentRecord[] = []
  const held: HeldRow[] = []
  for (const { id, itemId, certNumId, followupDate, data } of rows) {
    const stored = readRecord(data)
    if (!stored) held.push({ id, reason: UNREADABLE })
    // Nobody has filled in what a recovery could not bring back.
    else if (stored.compeleteRate === '0') held.push({ id, reason: INCOMPLETE })
    else if (unclear.includes(id)) held.push({ id, reason: UNCLEAR })
    else {
      const form = withServerId(stored, itemId)
      const key = keyOf({
        certNumId: certNumId || form.certNumId,
        followupDate: followupDate || form.followupDate,
      })
      records.push({ id, data, form, serverIds: [itemId, form.id], key })
    }
  }
  return { records, held }
}
