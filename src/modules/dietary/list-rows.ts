/** Reads and deletes dietary follow-ups for their list. */
import { timeToDay } from '@/common/dates'
import { translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import { waitWhile } from '@/common/waiting'
import { IN_LIST } from '@/database/batches'
import { editModel } from '@/database/connection'
import { partten } from '@/dictionary'
import { populationTags } from '@/dictionary/population-tags'
import { readPage } from '@/lists/query/page-query'
import type { ListPage, ListRow, PageWindow } from '@/lists/types'
import { allOf, isNamed } from '@/lists/usual-filters'
import { platform } from '@/platform'
import { archiveClasses } from '@/visits/list/archive-classes'
import { careItems, type DietaryRow, mayBeOrdered, TABLE } from './record'

const COLUMNS = [
  'residentName',
  'certNumId',
  'visitDate',
  'doctorName',
  'populationClass',
  'tcmData',
  'uploadStatus',
  'order_ids',
  'order_details',
  'order_attempt',
] as const

export interface FollowUpRow extends ListRow, Pick<DietaryRow, (typeof COLUMNS)[number]> {
  id: number
  specClassIcons: readonly string[]
  visitDay: string
}

export async function readFollowUps(searchText: string, window: PageWindow): Promise<ListPage<FollowUpRow>> {
  const page = await readPage<FollowUpRow & { archiveClasses: string | null }>(
    {
      table: TABLE,
      conditions: allOf(isNamed(searchText)),
      columns: ['id', ...COLUMNS, archiveClasses(TABLE)],
      order: ['updateTime', 'id'],
    },
    window,
  )
  return {
    ...page,
    rows: page.rows.map((row) => ({
      ...row,
      specClassIcons: populationTags(row.populationClass || row.archiveClasses),
      visitDay: row.visitDate ? timeToDay(Number(row.visitDate), 'local') : '',
    })),
  }
}

const unitName = (unit: unknown) => partten.unitList.find(({ value }) => value === text(unit))?.text ?? ''

export function formatTcmData(stored: unknown): string {
  const items = careItems(stored).map((item) => {
    const { content, foodName, name, dose, times, amount, unit, frequency } = item
    const label = [content, foodName, name].find((one) => text(one).trim())
    const much = !dose && amount && `${amount}${unitName(unit)}`
    const often = !times && frequency && `/ ${frequency}`
    return [label, dose, times, much, often].filter(Boolean).join(' ')
  })
  return items.filter(Boolean).join('；') || '-'
}

/** Orders stay on the platform, but nothing here keeps the doctor from placing them once more. */
function traceLost(rows: readonly FollowUpRow[]): string {
  const names = rows.filter(mayBeOrdered).map(({ residentName }) => residentName)
  if (!names.length) return ''
  return `\n${names.join('、')} 已下单，或可能已下单。删除后本机不再记得这些订单，但平台上的订单仍然有效，请不要重复下单。`
}

export async function deleteFollowUps(rows: readonly FollowUpRow[]): Promise<void> {
  if (!rows.length) return $toast('请先选择要删除的记录')
  const question = rows.length > 1 ? `确定要删除选中的 ${rows.length} 条记录吗？` : '确定删除该条记录吗？'
  if (!(await platform.feedback.ask({ title: '提示', content: question + traceLost(rows), destroys: true })))
    return
  try {
    const ids = rows.map(({ id }) => id)
    await waitWhile('删除中...', () => editModel(TABLE, `id ${IN_LIST}`, { is_deleted: 1 }, [ids]))
    $toast('删除成功')
  } catch (error) {
    console.error('删除失败', error)
    $toast(`删除失败: ${translateError(error)}`)
  }
  platform.events.emit('refresh', { refresh: true })
}
