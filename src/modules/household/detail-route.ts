/*
 * Turns a resident into a navigation target: the household page with the id of the household that
 * this resident heads, opened on a given tab. A household that isn't deleted is used at once,
 * without a question. Otherwise the deleted rows are summarised for the doctor, who confirms a
 * single one or picks from a list. The chosen row gets `is_deleted` 0 before the target is
 * returned, so the page opens a restored record. Failures and refusals come back as an `error`
 * text.
 */
import { formatDate } from '@/common/dates'
import { editRow, findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { DetailResolver, DetailResolverContext, DetailTarget } from '@/navigation/detail-resolver'
import { platform } from '@/platform'
import { describeHouseholdMembership, HOUSEHOLD_HEAD_CONDITION, parseHousehold } from '@/records/household'
import { recordKinds } from '@/records/kinds'

type HouseholdTableRow = TableRow<'familyFile'>

const RESTORABLE_HOUSEHOLD_LIMIT = 6

/** Describes what a deleted household contains, so that the doctor can recognise it. */
export function buildDeletedFamilyFileSummary(row: Partial<HouseholdTableRow>) {
  const deletedAt = Number(row.delete_time)
  // A missing time becomes NaN and null becomes 0. Neither is greater than 0, so both lead to 时间未知
  // instead of a date in 1970.
  const deletionDate = deletedAt > 0 ? new Date(deletedAt) : undefined
  const describeMemberCount = (count: number) => (count ? [`家庭成员${count}人`] : [])
  // The order matters, because `shortText` shows only the first part. The member names are
  // separated by full-width commas: two names give 家庭成员2人, and an empty column gives no part at
  // all.
  let summaryParts = [
    ...describeMemberCount(
      String(row.familyMembers ?? '')
        .split('，')
        .filter(Boolean).length,
    ),
    ...(row.detailAddr ? ['地址已填'] : []),
    ...(row.familyPhone ? ['电话已填'] : []),
    ...(row.signingStatus ? ['已填签约状态'] : []),
  ]
  // The JSON in `data` is only parsed if the columns yielded nothing. It may be unusable, hence
  // the optional chaining below.
  if (!summaryParts.length) {
    const household = parseHousehold(row.data)
    summaryParts = [
      ...describeMemberCount(household?.familyMemberList.length ?? 0),
      ...(household?.detailAddr ? ['地址已填'] : []),
      ...(household?.signingStatus ? ['已填签约状态'] : []),
    ]
  }
  const shortDate = deletionDate ? `${formatDate(deletionDate, 'mm-dd')}删除` : ''
  return {
    timeText: deletionDate ? formatDate(deletionDate, 'YYYY-mm-dd HH:MM') : '时间未知',
    infoText: summaryParts.join('，') || '基本未填写',
    shortText: [shortDate, summaryParts[0]].filter(Boolean).join(' · '),
  }
}

/** Asks the doctor whether to restore the deleted household, or which one if there are several. */
async function askWhichToRestore(
  deletedRows: HouseholdTableRow[],
  { ask }: DetailResolverContext,
): Promise<HouseholdTableRow | undefined> {
  const [firstRow] = deletedRows
  if (deletedRows.length === 1 && firstRow) {
    const { timeText, infoText } = buildDeletedFamilyFileSummary(firstRow)
    const isConfirmed = await ask(() =>
      platform.feedback.ask({
        title: '发现已删除的家庭档案',
        content: [
          ...(firstRow.headResidentName ? [`户主：${firstRow.headResidentName}`] : []),
          `· 删除时间：${timeText}`,
          `· 已填数据：${infoText}`,
          '',
          '点击「恢复并编辑」后将立即恢复该条数据，并重新出现在家庭档案列表。',
        ].join('\n'),
        confirm: '恢复并编辑',
      }),
    )
    return isConfirmed ? firstRow : undefined
  }
  const offeredRows = deletedRows.slice(0, RESTORABLE_HOUSEHOLD_LIMIT)
  const labels = offeredRows.map((row) => {
    const { shortText } = buildDeletedFamilyFileSummary(row)
    // The label falls back from the head's name to the house number and then to the row id. An
    // empty `shortText` also drops the brackets.
    return `${row.headResidentName || row.houseNum || `档案 ${row.id}`}${shortText && `（${shortText}）`}`
  })
  const title = '该居民存在多条已删除的家庭档案，点击选项后立即恢复该条数据'
  // The answer is used as an index into the offered rows, so `labels` must keep their order. An
  // index outside the list yields undefined, which the caller reports as cancelled.
  return offeredRows[await ask(() => platform.feedback.choose(labels, title))]
}

/**
 * Opens the household of which the resident is the head, on the tab for basic information (0) or for contracts (2).
 * Offers to restore it if it was deleted.
 */
const familyRoute =
  (tabIndex: 0 | 2): DetailResolver =>
  async (resident) => {
    const createTarget = ({ id }: Pick<HouseholdTableRow, 'id'>): DetailTarget => ({
      url: recordKinds.household.page,
      params: { mode: 'info', type: 'edit', id, index: tabIndex },
    })
    let deletedRows: HouseholdTableRow[]
    try {
      const [householdRow] = await sqlModel<Pick<HouseholdTableRow, 'id'>>(
        `SELECT id FROM familyFile WHERE ${HOUSEHOLD_HEAD_CONDITION} AND ${notDeletedCondition()} LIMIT 1`,
        [resident.certNum],
      )
      if (householdRow) return createTarget(householdRow)
      deletedRows = await findModel<HouseholdTableRow>(
        'familyFile',
        `${HOUSEHOLD_HEAD_CONDITION} AND is_deleted = 1`,
        [resident.certNum],
      )
      if (!deletedRows.length)
        return { error: (await describeHouseholdMembership(resident.certNum)) ?? '暂无数据' }
    } catch (error) {
      console.error('查询家庭档案失败', error)
      return { error: '暂无数据' }
    }
    // This stands outside the `try` blocks, so an error while asking isn't reported as a failed
    // query or a failed restoration.
    const rowToRestore = await askWhichToRestore(deletedRows, resident)
    if (!rowToRestore) return { error: '已取消恢复' }
    try {
      const restoredCount = await editRow('familyFile', rowToRestore.id, { is_deleted: 0 })
      // A count of 0 means that no row was changed. Throwing here leads to the same message as a
      // database error, and no target is returned for a row that wasn't restored.
      if (!restoredCount) throw new Error(`familyFile ${rowToRestore.id} is gone`)
    } catch (error) {
      console.error('恢复家庭档案失败', error)
      return { error: '恢复家庭档案失败' }
    }
    return { ...createTarget(rowToRestore), notice: '已恢复已删除的家庭档案' }
  }

export const householdRoute = familyRoute(0)
export const contractsRoute = familyRoute(2)
