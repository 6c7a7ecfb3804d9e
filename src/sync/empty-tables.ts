/** The way out when the records on a device are past repair: empty tables, to be filled by a synchronisation. */
import { $toast } from '@/common/toast'
import { type BusinessTable, businessTables } from '@/database/business-tables'
import { waitForSqliteReady } from '@/database/ready'
import { rebuildTable } from '@/database/rebuild-table'
import { countRows } from '@/database/soft-delete'
import { buildUnsentCondition } from '@/database/unsent'
import { platform } from '@/platform'

const { profile, familyFile, followUp, commonFollowUp } = businessTables

const tables: readonly BusinessTable[] = [profile, familyFile, followUp, commonFollowUp]

/** "个人档案 3 条", nothing when all were sent. */
export async function describeUnsent(name: string, count: () => number | Promise<number>): Promise<string> {
  try {
    const unsent = await count()
    return unsent ? `${name} ${unsent} 条` : ''
  } catch (error) {
    console.warn(`读取${name}失败`, error)
    return `${name}（无法读取）`
  }
}

export const describeUnsentRows = (entries: readonly BusinessTable[]): Promise<string>[] =>
  entries.map((entry) =>
    describeUnsent(entry.label, () => countRows(entry.table, buildUnsentCondition(entry))),
  )

/** Says what would be lost for good; everything else comes back with the next synchronisation. */
export async function describeLoss(unsent: readonly Promise<string>[]): Promise<string> {
  const lost = (await Promise.all(unsent)).filter(Boolean).join('，')
  return lost
    ? `以下记录有内容没有上传，删除后无法恢复：\n${lost}`
    : '本机记录都已上传，从原来的服务器重新同步即可恢复。'
}

export async function dropAllModel(): Promise<void> {
  // A database that didn't open is no reason to stop here.
  await waitForSqliteReady().catch(() => {})
  const loss = await describeLoss(describeUnsentRows(tables))
  const confirmed = await platform.feedback.ask({
    title: '操作',
    content: `删除表，重新建表\n\n${loss}`,
    confirm: '确认',
    destroys: true,
  })
  if (!confirmed) return
  for (const { table, label } of tables) {
    try {
      await rebuildTable(table)
    } catch (error) {
      console.error(`重新建表失败: ${table}`, error)
      $toast(`${label}重新建表失败，原有记录没有改动`)
    }
  }
}
