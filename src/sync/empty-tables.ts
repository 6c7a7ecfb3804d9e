/** The way out when the records on a device are past repair: empty tables, to be filled by a synchronisation. */
import { $toast } from '@/common/toast'
import { type BusinessTable, businessTables } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { waitForSqliteReady } from '@/database/ready'
import { rebuildTable } from '@/database/rebuild-table'
import { notDeletedCondition } from '@/database/soft-delete'
import { isUnsent } from '@/database/unsent'
import { platform } from '@/platform'

const { profile, familyFile, followUp, commonFollowUp } = businessTables

const tables = [
  { name: '个人档案', entry: profile },
  { name: '家庭档案', entry: familyFile },
  { name: '随访', entry: followUp },
  { name: '一般人群随访', entry: commonFollowUp },
]

/** "个人档案 3 条", nothing when all were sent. */
async function describeUnsent(name: string, entry: BusinessTable): Promise<string> {
  const { table } = entry
  try {
    const [row] = await sqlModel<{ unsent: number }>(
      `SELECT count(*) AS unsent FROM ${table} WHERE ${isUnsent(entry)} AND ${notDeletedCondition()}`,
    )
    return row?.unsent ? `${name} ${row.unsent} 条` : ''
  } catch (error) {
    console.warn(`读取 ${table} 失败`, error)
    return `${name}（无法读取）`
  }
}

/** Says what would be lost for good; everything else comes back with the next synchronisation. */
async function describeLoss(): Promise<string> {
  const unsent = await Promise.all(tables.map(({ name, entry }) => describeUnsent(name, entry)))
  const lost = unsent.filter(Boolean).join('，')
  return lost ? `以下记录有内容没有上传，删除后无法恢复：\n${lost}` : '本机记录都已上传，重新同步即可恢复。'
}

export async function dropAllModel(): Promise<void> {
  // A database that didn't open is no reason to stop here.
  await waitForSqliteReady().catch(() => {})
  const loss = await describeLoss()
  const confirmed = await platform.feedback.ask({
    title: '操作',
    content: `删除表，重新建表\n\n${loss}`,
    confirm: '确认',
  })
  if (!confirmed) return
  for (const { name, entry } of tables) {
    try {
      await rebuildTable(entry.table)
    } catch (error) {
      console.error(`重新建表失败: ${entry.table}`, error)
      $toast(`${name}重新建表失败，原有记录没有改动`)
    }
  }
}
