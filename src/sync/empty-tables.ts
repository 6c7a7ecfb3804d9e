/**
 * Deletes and recreates the tables if the doctor can't repair their records otherwise. The next synchronisation fills
 * them again.
 */
import { $toast } from '@/common/toast'
import { type BusinessTable, businessTables } from '@/database/business-tables'
import { waitForSqliteReady } from '@/database/ready'
import { rebuildTable } from '@/database/rebuild-table'
import { countRows } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { platform } from '@/platform'

const { profile, familyFile, followUp, commonFollowUp } = businessTables

const TABLES_TO_REBUILD: readonly BusinessTable[] = [profile, familyFile, followUp, commonFollowUp]

/** Returns a text such as "个人档案 3 条", or an empty one if all records were sent. */
export async function describeUnsentCount(
  name: string,
  countUnsent: () => number | Promise<number>,
): Promise<string> {
  try {
    const unsentCount = await countUnsent()
    return unsentCount ? `${name} ${unsentCount} 条` : ''
  } catch (error) {
    console.warn(`读取${name}失败`, error)
    return `${name}（无法读取）`
  }
}

export const describeUnsentRows = (entries: readonly BusinessTable[]): Promise<string>[] =>
  entries.map((entry) =>
    describeUnsentCount(entry.label, () => countRows(entry.table, buildUnsentCondition(entry))),
  )

/** Returns a text that names the unsent records, which would be lost. All others can be downloaded again. */
export async function describeLoss(descriptions: readonly Promise<string>[]): Promise<string> {
  const unsentRecordsText = (await Promise.all(descriptions)).filter(Boolean).join('，')
  return unsentRecordsText
    ? `以下记录有内容没有上传，删除后无法恢复：\n${unsentRecordsText}`
    : '本机记录都已上传，从原来的服务器重新同步即可恢复。'
}

export async function dropAllModel(): Promise<void> {
  // Continues even if the database couldn't be prepared.
  await waitForSqliteReady().catch(() => {})
  const lossText = await describeLoss(describeUnsentRows(TABLES_TO_REBUILD))
  const isConfirmed = await platform.feedback.ask({
    title: '操作',
    content: `删除表，重新建表\n\n${lossText}`,
    confirm: '确认',
    destroys: true,
  })
  if (!isConfirmed) return
  for (const { table, label } of TABLES_TO_REBUILD) {
    try {
      await rebuildTable(table)
    } catch (error) {
      console.error(`重新建表失败: ${table}`, error)
      $toast(`${label}重新建表失败，原有记录没有改动`)
    }
  }
}
