/** Parses the server's records of one resident, and saves them on this device. */
import dayjs from 'dayjs'
import { parseTime } from '@/common/dates'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isBlank, isRecord, toRecords } from '@/common/values'
import { businessTables } from '@/database/business-tables'
import { findModel } from '@/database/connection'
import { buildResidentCondition } from '@/database/residents'
import { notDeletedCondition } from '@/database/soft-delete'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { withLocalKeys } from '@/records/server-keys'
import { getServerId, parseRecord, type StoredRecord } from '@/records/stored-record'
import { createArchiveValueFiller } from '@/sync/download/archives'
import { createVisitRowConverter, toProfileRow } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import type { ServerRow, SyncedTable } from '@/sync/merge/types'

/**
 * Keyed by the number that the server sends as `type` in a body. `form` is the property of that
 * body which holds the record, so its spelling must stay as the server has it. `kind` decides how
 * keys are mapped and which function saves the record.
 */
const PULLED_RECORD_TYPES = {
  1: { name: '档案', form: 'basicInfoVO', kind: 'profile' },
  2: { name: '高血压', form: 'hyptensFollowUpVO', kind: 'hypertension' },
  3: { name: '糖尿病', form: 'diabatesFollowUpVO', kind: 'diabetes' },
} as const

type PulledRecordType = keyof typeof PULLED_RECORD_TYPES

export interface PulledRecord {
  type: PulledRecordType
  name: string
  form: StoredRecord
  /** Whether the server has this record. */
  isThere: boolean
  msg: string
}

/** Returns one record of each type, in the order of display. If the reply has several of a type, the last one counts. */
export function parsePulledRecords(reply: unknown): PulledRecord[] {
  const records = toRecords(reply).flatMap(({ code, msg, body }): PulledRecord[] => {
    // A type sent as text works too: '2' becomes 2. A body that isn't a record gives 0, and text
    // that isn't a number gives NaN. Neither is a key of the table, so the entry is dropped.
    const type = isRecord(body) ? Number(body.type) : 0
    if (!isRecord(body) || !(type in PULLED_RECORD_TYPES)) return []
    const { name, form, kind } = PULLED_RECORD_TYPES[type as PulledRecordType]
    const record = parseRecord(body[form])
    // Takes both a code of 200, as number or text, and a record that could be parsed. With code
    // 500 and a parsed record this is false, yet `form` still carries the values.
    const isThere = String(code) === '200' && record !== undefined
    return [
      {
        type: type as PulledRecordType,
        name,
        form: withLocalKeys(kind, record ?? {}),
        isThere,
        msg: String(msg ?? ''),
      },
    ]
  })
  // A repeated key replaces the value in the map but keeps its first position, so the order has to
  // come from the sort afterwards.
  const recordsByType = new Map(records.map((record) => [record.type, record]))
  return [...recordsByType.values()].sort((one, other) => one.type - other.type)
}

interface ConfirmAndSaveOptions {
  entry: SyncedTable
  record: ServerRow
  /** SQL condition for rows that may already contain this record. */
  where: string
  /**
   * Bound to the placeholders in `where`, so their order must follow it.
   */
  values: unknown[]
  question: string
  done: string
  /**
   * Shown only if no stored row was found. Otherwise the message is about a failed overwrite.
   */
  failed: string
}

/** Asks the doctor before it updates a stored row. Unsent changes are kept. Returns whether the record was saved. */
async function confirmAndSave({
  entry,
  record,
  where,
  values,
  question,
  done,
  failed,
}: ConfirmAndSaveOptions): Promise<boolean> {
  let rows: { id: number; itemId: unknown }[]
  try {
    // The brackets are needed because callers pass conditions with OR: AND binds tighter, so
    // without them a deleted row could match. The highest local `id` comes first.
    rows = await findModel(entry.table, `(${where}) AND ${notDeletedCondition()} ORDER BY id DESC`, values)
  } catch (error) {
    $toast(`保存失败：${errorText(error) || '数据库查询异常'}`)
    return false
  }
  // With no stored row there is nothing to overwrite, so the question is skipped. Declining ends
  // here, before anything is merged, and shows no message.
  if (rows.length && !(await platform.feedback.ask({ title: '提示', content: question }))) return false
  try {
    const [mergedRow] = await mergeRequestedRecords(entry, [{ record, rows }])
    $toast(mergedRow?.isUnsent ? `${done}，本机未上传的修改已保留` : done)
    return true
  } catch (error) {
    console.error('拉取的数据保存失败', error)
    $toast(rows.length ? '覆盖失败，请重试' : failed)
    return false
  }
}

/**
 * Either the ID number or the server's ID is enough to find the stored archive.
 */
const savePulledArchive = (form: StoredRecord): Promise<boolean> =>
  confirmAndSave({
    entry: businessTables.profile,
    record: toProfileRow(form),
    where: `${buildResidentCondition()} OR itemId = ?`,
    values: [form.certNumId, getServerId(form)],
    question: '已有个档，是否覆盖',
    done: '档案插入成功',
    failed: '档案插入失败了',
  })

async function savePulledVisit(
  name: string,
  kind: 'hypertension' | 'diabetes',
  form: StoredRecord,
): Promise<boolean> {
  const { type } = recordKinds[kind]
  if (!Object.keys(form).length) {
    $toast('随访数据为空，无法保存')
    return false
  }
  const { certNumId, nextFlupDate } = form
  // The date decides which stored visits count as the same one, so an unreadable date stops the
  // save before any lookup.
  const followupDate = parseTime(form.followupDate, 'local')
  if (followupDate === undefined) {
    console.warn('随访日期无法识别', form.followupDate)
    $toast('随访日期无效，无法保存')
    return false
  }
  const addArchiveValues = await createArchiveValueFiller([form])
  const visitDay = dayjs(followupDate)
  // The parsed dates follow the spread, so they replace the converter's. A blank next date becomes
  // an empty string, an unreadable one null. `type` applies to both alternatives: the same
  // resident on the same day, or the same server ID on any day.
  return confirmAndSave({
    entry: businessTables.followUp,
    record: {
      ...addArchiveValues(createVisitRowConverter(kind))(form),
      followupDate,
      nextFlupDate: isBlank(nextFlupDate) ? '' : (parseTime(nextFlupDate, 'local') ?? null),
    },
    where: `type = ? AND (${buildResidentCondition('?2')} AND followupDate BETWEEN ? AND ? OR itemId = ?)`,
    values: [
      type,
      certNumId,
      visitDay.startOf('day').valueOf(),
      visitDay.endOf('day').valueOf(),
      getServerId(form),
    ],
    question: `已有 ${form.followupDate} 的随访，是否覆盖`,
    done: `${name}插入成功`,
    failed: `${name}档案插入失败了`,
  })
}

/** Saves the record on this device. Returns false if the doctor declines, or if an error was shown. */
export function savePulledRecord({ type, name, form }: PulledRecord): Promise<boolean> {
  const { kind } = PULLED_RECORD_TYPES[type]
  return kind === 'profile' ? savePulledArchive(form) : savePulledVisit(name, kind, form)
}
