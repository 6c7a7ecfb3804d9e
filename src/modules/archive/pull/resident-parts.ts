/** What the server has of one resident, in parts, and how a part joins what is stored here. */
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
import { withLocalKeys } from '@/records/server-names'
import { getServerId, parseRecord, type StoredRecord } from '@/records/stored'
import { createArchiveCompleter } from '@/sync/download/archives'
import { toFollowUp, toProfile } from '@/sync/download/to-rows'
import { mergeRequestedRecords } from '@/sync/merge/merge-rows'
import type { ServerRow, SyncedTable } from '@/sync/merge/types'

/**
 * Adding a type here takes more than a row: `saveResidentPart` sends every kind except 'profile'
 * to `takeVisit`, which accepts only the two visit kinds.
 */
const PARTS = {
  1: { name: '档案', form: 'basicInfoVO', kind: 'profile' },
  2: { name: '高血压', form: 'hyptensFollowUpVO', kind: 'hypertension' },
  3: { name: '糖尿病', form: 'diabatesFollowUpVO', kind: 'diabetes' },
} as const

type PartType = keyof typeof PARTS

export interface ResidentPart {
  type: PartType
  name: string
  form: StoredRecord
  /** The server has it. */
  isThere: boolean
  /**
   * The server's own message for this part, or an empty string if it sent none.
   */
  msg: string
}

/** In the order in which they are shown. A later part of one type counts. */
export function parseResidentParts(reply: unknown): ResidentPart[] {
  const parts = toRecords(reply).flatMap(({ code, msg, body }): ResidentPart[] => {
    const type = isRecord(body) ? Number(body.type) : 0
    // An empty list makes `flatMap` leave the entry out, so an unknown type neither fails nor
    // shows up as a part.
    if (!isRecord(body) || !(type in PARTS)) return []
    const { name, form, kind } = PARTS[type as PartType]
    // Undefined here still gives a part, built from an empty object and with `isThere` false, so
    // the page can show the server's `msg` for it.
    const record = parseRecord(body[form])
    const isThere = String(code) === '200' && record !== undefined
    return [
      {
        type: type as PartType,
        name,
        form: withLocalKeys(kind, record ?? {}),
        isThere,
        msg: String(msg ?? ''),
      },
    ]
  })
  // Of the types 3, 1, 3 the map keeps two entries, with the second 3 in place of the first, and
  // sorting by number gives 1, 3.
  const byType = new Map(parts.map((part) => [part.type, part]))
  return [...byType.values()].sort((one, other) => one.type - other.type)
}

interface Incoming {
  entry: SyncedTable
  record: ServerRow
  /** Which rows may be this record already. */
  where: string
  /**
   * One value for each placeholder number in `where`, in that order.
   */
  values: unknown[]
  question: string
  done: string
  failed: string
}

/** Answers whether the record is stored. What was changed here and not sent yet stays, and the doctor hears of it. */
async function take({ entry, record, where, values, question, done, failed }: Incoming): Promise<boolean> {
  let rows: { id: number; itemId: unknown }[]
  try {
    // `where` may hold an OR, and its brackets make the check for deleted rows apply to both sides
    // of it.
    rows = await findModel(entry.table, `(${where}) AND ${notDeletedCondition()} ORDER BY id DESC`, values)
  } catch (error) {
    $toast(`保存失败：${errorText(error) || '数据库查询异常'}`)
    return false
  }
  // This must come before the merge, since a refusal has to leave the stored rows as they are. A
  // new record goes through unasked.
  if (rows.length && !(await platform.feedback.ask({ title: '提示', content: question }))) return false
  try {
    // One record goes in, so the first result is the one that belongs to it. If it is still
    // unsent, the message adds that local changes were kept.
    const [merged] = await mergeRequestedRecords(entry, [{ record, rows }])
    $toast(merged?.isUnsent ? `${done}，本机未上传的修改已保留` : done)
    return true
  } catch (error) {
    console.error('拉取的数据保存失败', error)
    // `rows` was filled before the merge, so it tells a failed overwrite from a failed insert.
    $toast(rows.length ? '覆盖失败，请重试' : failed)
    return false
  }
}

const takeArchive = (form: StoredRecord): Promise<boolean> =>
  take({
    entry: businessTables.profile,
    record: toProfile(form),
    where: `${buildResidentCondition()} OR itemId = ?`,
    values: [form.certNumId, getServerId(form)],
    question: '已有个档，是否覆盖',
    done: '档案插入成功',
    failed: '档案插入失败了',
  })

async function takeVisit(
  name: string,
  kind: 'hypertension' | 'diabetes',
  form: StoredRecord,
): Promise<boolean> {
  const { type } = recordKinds[kind]
  // A record that couldn't be parsed was turned into an empty object earlier, and is refused here
  // with its own message rather than as a wrong date.
  if (!Object.keys(form).length) {
    $toast('随访数据为空，无法保存')
    return false
  }
  const { certNumId, nextFlupDate } = form
  // Undefined means unreadable. Without a time there is no day in which to look for an existing
  // visit.
  const followupDate = parseTime(form.followupDate, 'local')
  if (followupDate === undefined) {
    console.warn('随访日期无法识别', form.followupDate)
    $toast('随访日期无效，无法保存')
    return false
  }
  const completed = await createArchiveCompleter([form])
  const day = dayjs(followupDate)
  // A visit on 5 March is looked for from 00:00:00.000 to 23:59:59.999 of that day, both included.
  // `?2` is the ID number, and the plain placeholders after it go on as 3, 4 and 5, so moving one
  // means reordering `values`. AND binds tighter than OR, so a matching server ID counts on any
  // day, but only within the same `type`.
  return take({
    entry: businessTables.followUp,
    record: {
      ...completed(toFollowUp(kind))(form),
      followupDate,
      nextFlupDate: isBlank(nextFlupDate) ? '' : (parseTime(nextFlupDate, 'local') ?? null),
    },
    where: `type = ? AND (${buildResidentCondition('?2')} AND followupDate BETWEEN ? AND ? OR itemId = ?)`,
    values: [type, certNumId, day.startOf('day').valueOf(), day.endOf('day').valueOf(), getServerId(form)],
    question: `已有 ${form.followupDate} 的随访，是否覆盖`,
    done: `${name}插入成功`,
    failed: `${name}档案插入失败了`,
  })
}

/** Answers whether the part is stored now. The doctor has been told, and asked before anything was replaced. */
export function saveResidentPart({ type, name, form }: ResidentPart): Promise<boolean> {
  const { kind } = PARTS[type]
  return kind === 'profile' ? takeArchive(form) : takeVisit(name, kind, form)
}
