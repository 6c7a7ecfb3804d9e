import { formatDate } from '@/common/dates'
import { editRow, findModel, sqlModel } from '@/database/connection'
import type { TableRow } from '@/database/schema'
import { notDeletedCondition } from '@/database/soft-delete'
import type { DetailQuery, DetailResolver, DetailTarget } from '@/navigation/way-to-record'
import { platform } from '@/platform'
import { describeMembership, HOUSEHOLD_HEAD_CONDITION, parseHousehold } from '@/records/household'
import { recordKinds } from '@/records/kinds'

type FamilyFile = TableRow<'familyFile'>

const MOST_OFFERED = 6

/** What a deleted household held, so that the doctor recognises it. */
export function buildDeletedFamilyFileSummary(file: Partial<FamilyFile>) {
  const deletedAt = Number(file.delete_time)
  const date = deletedAt > 0 ? new Date(deletedAt) : undefined
  const members = (count: number) => (count ? [`家庭成员${count}人`] : [])
  let facts = [
    ...members(
      String(file.familyMembers ?? '')
        .split('，')
        .filter(Boolean).length,
    ),
    ...(file.detailAddr ? ['地址已填'] : []),
    ...(file.familyPhone ? ['电话已填'] : []),
    ...(file.signingStatus ? ['已填签约状态'] : []),
  ]
  if (!facts.length) {
    const household = parseHousehold(file.data)
    facts = [
      ...members(household?.familyMemberList.length ?? 0),
      ...(household?.detailAddr ? ['地址已填'] : []),
      ...(household?.signingStatus ? ['已填签约状态'] : []),
    ]
  }
  const shortDate = date ? `${formatDate(date, 'mm-dd')}删除` : ''
  return {
    timeText: date ? formatDate(date, 'YYYY-mm-dd HH:MM') : '时间未知',
    infoText: facts.join('，') || '基本未填写',
    shortText: [shortDate, facts[0]].filter(Boolean).join(' · '),
  }
}

/** The household to bring back, after the doctor said so. */
async function askForDeleted(files: FamilyFile[], { ask }: DetailQuery): Promise<FamilyFile | undefined> {
  const [file] = files
  if (files.length === 1 && file) {
    const { timeText, infoText } = buildDeletedFamilyFileSummary(file)
    const confirmed = await ask(() =>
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
    return confirmed ? file : undefined
  }
  const offered = files.slice(0, MOST_OFFERED)
  const labels = offered.map((offer) => {
    const { shortText } = buildDeletedFamilyFileSummary(offer)
    return `${offer.headResidentName || offer.houseNum || `档案 ${offer.id}`}${shortText && `（${shortText}）`}`
  })
  const title = '该居民存在多条已删除的家庭档案，点击选项后立即恢复该条数据'
  return offered[await ask(() => platform.feedback.choose(labels, title))]
}

/** The household that the resident heads; the tab is 0 for the file and 2 for its contracts. */
const familyRoute =
  (index: 0 | 2): DetailResolver =>
  async (resident) => {
    const open = ({ id }: Pick<FamilyFile, 'id'>): DetailTarget => ({
      url: recordKinds.household.page,
      params: { mode: 'info', type: 'edit', id, index },
    })
    let deleted: FamilyFile[]
    try {
      const [file] = await sqlModel<Pick<FamilyFile, 'id'>>(
        `SELECT id FROM familyFile WHERE ${HOUSEHOLD_HEAD_CONDITION} AND ${notDeletedCondition()} LIMIT 1`,
        [resident.certNum],
      )
      if (file) return open(file)
      deleted = await findModel<FamilyFile>('familyFile', `${HOUSEHOLD_HEAD_CONDITION} AND is_deleted = 1`, [
        resident.certNum,
      ])
      if (!deleted.length) return { error: (await describeMembership(resident.certNum)) ?? '暂无数据' }
    } catch (error) {
      console.error('查询家庭档案失败', error)
      return { error: '暂无数据' }
    }
    const chosen = await askForDeleted(deleted, resident)
    if (!chosen) return { error: '已取消恢复' }
    try {
      const restored = await editRow('familyFile', chosen.id, { is_deleted: 0 })
      if (!restored) throw new Error(`familyFile ${chosen.id} is gone`)
    } catch (error) {
      console.error('恢复家庭档案失败', error)
      return { error: '恢复家庭档案失败' }
    }
    return { ...open(chosen), notice: '已恢复已删除的家庭档案' }
  }

export const wayToHousehold = familyRoute(0)
export const wayToContracts = familyRoute(2)
