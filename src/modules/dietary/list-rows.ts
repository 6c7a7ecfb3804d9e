/*
 * Reads, formats and deletes the dietary follow-ups of the list page. A page of rows comes from
 * the database with the stored columns, to which the population tags and the visit day are added
 * for display. Deletion works on such rows, since the warning about orders needs their order
 * columns. It marks the records as deleted and then asks the pages to refresh through an event.
 */
import { timeToDay } from '@/common/dates'
import { translateError } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { toText } from '@/common/values'
import { IN_LIST_SQL } from '@/database/batches'
import { editModel } from '@/database/connection'
import { partten } from '@/dictionary'
import { getPopulationTags } from '@/dictionary/population-tags'
import { combineFilters, filterByResident } from '@/lists/common-filters'
import { readListPage } from '@/lists/query/page-query'
import type { ListRow, PagedRows, Pagination } from '@/lists/types'
import { platform } from '@/platform'
import { buildArchiveClassesSql } from '@/visits/list/archive-classes'
import { DIETARY_TABLE, type DietaryRow, mayHaveOrders, parseCareItems } from './record'

/**
 * Serves both the query and the type of a row, so a column added here appears in both.
 * `mayHaveOrders` depends on the order columns.
 */
const LIST_COLUMNS = [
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

export interface DietaryListRow extends ListRow, Pick<DietaryRow, (typeof LIST_COLUMNS)[number]> {
  id: number
  specClassIcons: readonly string[]
  visitDay: string
}

export async function readDietaryFollowUps(
  searchText: string,
  pagination: Pagination,
): Promise<PagedRows<DietaryListRow>> {
  // `archiveClasses` is calculated by the query for each row, and is typed here because it isn't a
  // column of the table.
  const page = await readListPage<DietaryListRow & { archiveClasses: string | null }>(
    {
      table: DIETARY_TABLE,
      conditions: combineFilters(filterByResident(searchText)),
      columns: ['id', ...LIST_COLUMNS, buildArchiveClassesSql(DIETARY_TABLE)],
      order: ['updateTime', 'id'],
    },
    pagination,
  )
  return {
    ...page,
    rows: page.rows.map((row) => ({
      ...row,
      specClassIcons: getPopulationTags(row.populationClass || row.archiveClasses),
      visitDay: row.visitDate ? timeToDay(Number(row.visitDate), 'local') : '',
    })),
  }
}

/**
 * Gives empty text for an unknown unit, so the amount is then shown without one.
 */
const getUnitName = (unit: unknown) =>
  partten.unitList.find(({ value }) => value === toText(unit))?.text ?? ''

/**
 * Joins the care items into one line of text. An item named 茶 with amount 10, a unit called 克 and
 * frequency 每日 becomes "茶 10克 / 每日". Items are separated by "；", and "-" stands for no usable
 * item.
 */
export function formatTcmData(stored: unknown): string {
  const itemTexts = parseCareItems(stored).map((item) => {
    const { content, foodName, name, dose, times, amount, unit, frequency } = item
    // Takes the first name that isn't blank, so a `content` of spaces doesn't hide the food's
    // name.
    const label = [content, foodName, name].find((one) => toText(one).trim())
    // The amount with its unit is shown if there is no `dose`, and likewise the frequency below if
    // there is no `times`, so that neither is stated twice.
    const amountText = !dose && amount && `${amount}${getUnitName(unit)}`
    const frequencyText = !times && frequency && `/ ${frequency}`
    return [label, dose, times, amountText, frequencyText].filter(Boolean).join(' ')
  })
  return itemTexts.filter(Boolean).join('；') || '-'
}

/**
 * Returns a warning if the follow-ups to delete may have orders. The orders stay valid on the platform, but this device
 * forgets them, so the doctor could order again.
 */
function getOrderWarning(rows: readonly DietaryListRow[]): string {
  const residentNames = rows.filter(mayHaveOrders).map(({ residentName }) => residentName)
  if (!residentNames.length) return ''
  return `\n${residentNames.join('、')} 已下单，或可能已下单。删除后本机不再记得这些订单，但平台上的订单仍然有效，请不要重复下单。`
}

/**
 * Asks first, with the order warning added to the question, and returns without changes if the
 * doctor declines. A failed deletion is reported by toast and doesn't reach the caller.
 */
export async function confirmAndDeleteFollowUps(rows: readonly DietaryListRow[]): Promise<void> {
  if (!rows.length) return $toast('请先选择要删除的记录')
  const question = rows.length > 1 ? `确定要删除选中的 ${rows.length} 条记录吗？` : '确定删除该条记录吗？'
  if (
    !(await platform.feedback.ask({
      title: '提示',
      content: question + getOrderWarning(rows),
      destroys: true,
    }))
  )
    return
  try {
    const ids = rows.map(({ id }) => id)
    // `[ids]` is nested on purpose: the whole list is the one parameter of the condition.
    await withLoadingMask('删除中...', () =>
      editModel(DIETARY_TABLE, `id ${IN_LIST_SQL}`, { is_deleted: 1 }, [ids]),
    )
    $toast('删除成功')
  } catch (error) {
    console.error('删除失败', error)
    $toast(`删除失败: ${translateError(error)}`)
  }
  // Reached after a failure too, so the list is read again in either case.
  platform.events.emit('refresh', { refresh: true })
}
