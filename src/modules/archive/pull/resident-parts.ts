/** What the server has of one resident, in parts, and how a part takes the place of what is stored here. */
import dayjs from 'dayjs'
import { readTime } from '@/common/dates'
import { errorText } from '@/common/errors'
import { generateLocalRowId } from '@/common/row-id'
import { $toast } from '@/common/toast'
import { isBlank, isRecord, recordsOf } from '@/common/values'
import { IN_LIST } from '@/database/batches'
import { findModel } from '@/database/connection'
import { ofResident } from '@/database/residents'
import { type DeletionNote, notDeletedCondition, softDeleteModel } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { platform } from '@/platform'
import { recordKinds } from '@/records/kinds'
import { fromServer } from '@/records/server-names'
import { addPreservedFields, readRecord, type StoredRecord } from '@/records/stored'
import { findLocalArchives } from '@/sync/download/archives'
import { toFollowUp, toProfile } from '@/sync/download/to-rows'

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
  msg: string
}

/** In the order in which they are shown. A later part of one type counts. */
export function readParts(reply: unknown): ResidentPart[] {
  const parts = recordsOf(reply).flatMap(({ code, msg, body }): ResidentPart[] => {
    const type = isRecord(body) ? Number(body.type) : 0
    if (!isRecord(body) || !(type in PARTS)) return []
    const { name, form, kind } = PARTS[type as PartType]
    const record = readRecord(body[form])
    const isThere = String(code) === '200' && record !== undefined
    return [
      { type: type as PartType, name, form: fromServer(kind, record ?? {}), isThere, msg: String(msg ?? '') },
    ]
  })
  const byType = new Map(parts.map((part) => [part.type, part]))
  return [...byType.values()].sort((one, other) => one.type - other.type)
}

interface Incoming {
  table: 'profile' | 'followUp'
  row: { data: string; [column: string]: unknown }
  /** Which rows are this record already. */
  where: string
  values: unknown[]
  question: string
  note: Omit<DeletionNote, 'action' | 'table'>
  done: string
  failed: string
}

/** Answers whether the record is stored. The old one goes in the same moment in which the new one comes. */
async function take({ table, row, where, values, question, note, done, failed }: Incoming): Promise<boolean> {
  let known: { id: number; data: string | null }[]
  try {
    known = await findModel(table, `(${where}) AND ${notDeletedCondition()} ORDER BY id DESC`, values)
  } catch (error) {
    $toast(`保存失败：${errorText(error) || '数据库查询异常'}`)
    return false
  }
  if (known.length && !(await platform.feedback.ask({ title: '提示', content: question }))) return false

  const form = readRecord(row.data) ?? {}
  const data = JSON.stringify(addPreservedFields(table, form, readRecord(known[0]?.data) ?? {}))
  try {
    await runInTransaction(async (tx) => {
      const ids = known.map(({ id }) => id)
      if (ids.length) {
        await softDeleteModel(table, `id ${IN_LIST}`, { action: 'overwrite', table, ...note }, [ids], tx)
      }
      await tx.addModel(table, { ...row, id: generateLocalRowId(), data })
    })
  } catch (error) {
    console.error('拉取的数据保存失败', error)
    $toast(known.length ? '覆盖失败，请重试' : failed)
    return false
  }
  $toast(done)
  return true
}

const takeArchive = (form: StoredRecord): Promise<boolean> =>
  take({
    table: 'profile',
    row: toProfile(form),
    where: `${ofResident()} OR itemId = ?`,
    values: [form.certNumId, form.id],
    question: '已有个档，是否覆盖',
    note: { certNumId: form.certNumId },
    done: '档案插入成功',
    failed: '档案插入失败了',
  })

async function takeVisit(
  name: string,
  kind: 'hypertension' | 'diabetes',
  form: StoredRecord,
): Promise<boolean> {
  const { type } = recordKinds[kind]
  if (!Object.keys(form).length) {
    $toast('随访数据为空，无法保存')
    return false
  }
  const { certNumId, id, nextFlupDate } = form
  const followupDate = readTime(form.followupDate, 'local')
  if (followupDate === undefined) {
    console.warn('随访日期无法识别', form.followupDate)
    $toast('随访日期无效，无法保存')
    return false
  }
  const archiveOf = await findLocalArchives([certNumId])
  const day = dayjs(followupDate)
  return take({
    table: 'followUp',
    row: {
      ...toFollowUp(kind)(form, archiveOf(certNumId)),
      followupDate,
      nextFlupDate: isBlank(nextFlupDate) ? '' : (readTime(nextFlupDate, 'local') ?? null),
    },
    where: `type = ? AND (${ofResident('?2')} AND followupDate BETWEEN ? AND ? OR itemId = ?)`,
    values: [type, certNumId, day.startOf('day').valueOf(), day.endOf('day').valueOf(), id],
    question: `已有 ${form.followupDate} 的随访，是否覆盖`,
    note: { certNumId, followupDate, type },
    done: `${name}插入成功`,
    failed: `${name}档案插入失败了`,
  })
}

/** Answers whether the part is stored now. The doctor has been told, and asked before anything was replaced. */
export function savePart({ type, name, form }: ResidentPart): Promise<boolean> {
  const { kind } = PARTS[type]
  return kind === 'profile' ? takeArchive(form) : takeVisit(name, kind, form)
}
