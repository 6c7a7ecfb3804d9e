/*
 * Finds the household headed by a resident and returns the target for its edit page, offering to
 * restore a deleted household when no live one is found. A live record ends the search at once.
 * Otherwise the deleted records are summarised for the doctor, and the chosen row has its deletion
 * flag cleared before the target is built. Database failures and a refusal come back as an object
 * with an error text instead of a rejection. The two exported routes differ only in the tab that
 * they open.
 */
import { formatDate } from '@/common/dates'
import { editRow, findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { DetailQuery, DetailResolver, DetailTarget } from '@/navigation/way-to-record'
import { platform } from '@/platform'
import { describeMembership, HOUSEHOLD_HEAD_CONDITION, parseHousehold } from '@/records/household'
import { recordKinds } from '@/records/kinds'

type FamilyFile = TableRow<'familyFile'>

/**
 * Deleted households beyond the first six, in the order in which the query returns them, are not
 * offered.
 */
const RESTORE_CHOICE_LIMIT = 6

/** Describes what a deleted household contains, so that the doctor can recognise it. */
export function buildDeletedFamilyFileSummary(file: Partial<FamilyFile>) {
  // A missing time becomes NaN and null becomes 0. Neither is greater than 0, so both lead to 时间未知
  // below.
  const deletedAt = Number(file.delete_time)
  const date = deletedAt > 0 ? new Date(deletedAt) : undefined
  const describeMemberCount = (count: number) => (count ? [`家庭成员${count}人`] : [])
  // Splitting an empty column yields one empty string, which the filter drops, so '' counts 0
  // members and 'A，B' counts 2.
  let facts = [
    ...describeMemberCount(
      String(file.familyMembers ?? '')
        .split('，')
        .filter(Boolean).length,
    ),
    ...(file.detailAddr ? ['地址已填'] : []),
    ...(file.familyPhone ? ['电话已填'] : []),
    ...(file.signingStatus ? ['已填签约状态'] : []),
  ]
  // The JSON in data is parsed only if the columns yield no fact at all.
  if (!facts.length) {
    const household = parseHousehold(file.data)
    facts = [
      ...describeMemberCount(household?.familyMemberList.length ?? 0),
      ...(household?.detailAddr ? ['地址已填'] : []),
      ...(household?.signingStatus ? ['已填签约状态'] : []),
    ]
  }
  // Stays empty without a date, and the filter below then drops it. A deletion on 5 March with
  // three members gives 03-05删除 · 家庭成员3人.
  const shortDate = date ? `${formatDate(date, 'mm-dd')}删除` : ''
  return {
    timeText: date ? formatDate(date, 'YYYY-mm-dd HH:MM') : '时间未知',
    infoText: facts.join('，') || '基本未填写',
    shortText: [shortDate, facts[0]].filter(Boolean).join(' · '),
  }
}

/** Asks the doctor whether to restore the deleted household, or which one if there are several. */
async function askWhichToRestore(files: FamilyFile[], { ask }: DetailQuery): Promise<FamilyFile | undefined> {
  const [file] = files
  if (files.length === 1 && file) {
    const { timeText, infoText } = buildDeletedFamilyFileSummary(file)
    const isConfirmed = await ask(() =>
      platform.feedback.ask({
        title: '发现已删除的家庭档案',
        content: [
          ...(file.headResidentName ? [`户主：${file.headResidentName}`] : []),
          `· 删除时间：${timeText}`,
          `· 已填数据：${infoText}`,
          '',
          '点击「恢复并编辑」后将立即恢复该条数据，并重新出现在家庭档案列表。',
        ].join('\n'),
        confirm: '恢复并编辑',
      }),
    )
    return isConfirmed ? file : undefined
  }
  const offeredFiles = files.slice(0, RESTORE_CHOICE_LIMIT)
  const labels = offeredFiles.map((deletedFile) => {
    const { shortText } = buildDeletedFamilyFileSummary(deletedFile)
    return `${deletedFile.headResidentName || deletedFile.houseNum || `档案 ${deletedFile.id}`}${shortText && `（${shortText}）`}`
  })
  const title = '该居民存在多条已删除的家庭档案，点击选项后立即恢复该条数据'
  // The answer is used as an index, so labels and offeredFiles must keep the same order. An answer
  // outside the list gives undefined, which the caller treats as a cancellation.
  return offeredFiles[await ask(() => platform.feedback.choose(labels, title))]
}

/**
 * Opens the household of which the resident is the head, on the tab for basic information (0) or for contracts (2).
 * Offers to restore it if it was deleted.
 */
const familyRoute =
  (tabIndex: 0 | 2): DetailResolver =>
  async (resident) => {
    const createTarget = ({ id }: Pick<FamilyFile, 'id'>): DetailTarget => ({
      url: recordKinds.household.page,
      params: { mode: 'info', type: 'edit', id, index: tabIndex },
    })
    let deletedFiles: FamilyFile[]
    try {
      const [file] = await sqlModel<Pick<FamilyFile, 'id'>>(
        `SELECT id FROM familyFile WHERE ${HOUSEHOLD_HEAD_CONDITION} AND ${notDeletedCondition()} LIMIT 1`,
        [resident.certNum],
      )
      if (file) return createTarget(file)
      deletedFiles = await findModel<FamilyFile>(
        'familyFile',
        `${HOUSEHOLD_HEAD_CONDITION} AND is_deleted = 1`,
        [resident.certNum],
      )
      // A failure of describeMembership also ends in the catch below, because the call is awaited
      // inside the try block.
      if (!deletedFiles.length) return { error: (await describeMembership(resident.certNum)) ?? '暂无数据' }
    } catch (error) {
      console.error('查询家庭档案失败', error)
      return { error: '暂无数据' }
    }
    const fileToRestore = await askWhichToRestore(deletedFiles, resident)
    if (!fileToRestore) return { error: '已取消恢复' }
    try {
      const restoredCount = await editRow('familyFile', fileToRestore.id, { is_deleted: 0 })
      // A count of 0 means that no row was changed, for example because it vanished while the
      // doctor was deciding. Throwing sends this case through the same message as a database
      // error.
      if (!restoredCount) throw new Error(`familyFile ${fileToRestore.id} is gone`)
    } catch (error) {
      console.error('恢复家庭档案失败', error)
      return { error: '恢复家庭档案失败' }
    }
    return { ...createTarget(fileToRestore), notice: '已恢复已删除的家庭档案' }
  }

export const householdRoute = familyRoute(0)
export const contractsRoute = familyRoute(2)
