/** Builds the questions about households. Each choice names the members that it would remove. */
import { resolveFamilyMemberMissingNames } from '@/records/household'
import { parseRecord } from '@/records/stored-record'
import type { DuplicateHouseholdConflict, StoredHouseholdRow } from '../merge/duplicates'
import { countMembers } from '../merge/households'
import type { MemberShrinkConflict } from '../merge/types'
import { getKeepChoiceKey } from './decisions'
import type { SyncConflict } from './types'

/**
 * Only the server key is compared when the decision is carried out. Another key, or none, keeps
 * the local members.
 */
export const FAMILY_MEMBER_SHRINK_CHOICE_KEEP_LOCAL = 'keep-local'
export const FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER = 'use-server'

const UNKNOWN_HEAD_TEXT = '未知户主'

/**
 * Undefined if the data can't be parsed or has no member list, so callers have to cope with a
 * missing list.
 */
const getMembers = (data: unknown) => parseRecord(data)?.familyMemberList

/**
 * `index` makes the conflict ID unique within this kind, and the prefix keeps it apart from
 * duplicates with the same index. The doctor's decision is looked up by this ID.
 */
export function describeMemberShrink(
  { localRow, serverRow, localMemberCount, serverMemberCount }: MemberShrinkConflict,
  index: number,
): SyncConflict {
  // The local list comes first, because the names wanted are those that the server lacks. If there
  // are none, the line about them is filtered out of the text below.
  const missingNames = resolveFamilyMemberMissingNames(getMembers(localRow.data), getMembers(serverRow.data))
  const { headResidentName, headCertNum } = localRow
  return {
    conflictId: `family_sync_member_shrink_${index}`,
    conflictTitle: `${headResidentName || UNKNOWN_HEAD_TEXT}${headCertNum ? `（${headCertNum}）` : ''}`,
    conflictDetailText: [
      `登录同步时服务器该户仅返回 ${serverMemberCount} 名成员，本机为 ${localMemberCount} 名。`,
      missingNames && `服务器缺少：${missingNames}。`,
      '保留本机数据：该户标记为"未上传"，重新上传即可让服务器更新为本机数据，后续同步不再提示。',
      '采用服务器数据：移除本机多出的成员（移除前的成员名单只留存在本机日志中）。',
    ]
      .filter(Boolean)
      .join('\n'),
    choices: [
      { key: FAMILY_MEMBER_SHRINK_CHOICE_KEEP_LOCAL, label: '保留本机数据' },
      {
        key: FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER,
        label: '采用服务器数据',
        tip: missingNames && `移除：${missingNames}`,
      },
    ],
  }
}

export function describeDuplicateHouseholds(
  { memberRows, suggestedKeepRow }: DuplicateHouseholdConflict,
  index: number,
): SyncConflict {
  const countRowMembers = ({ data }: StoredHouseholdRow) => countMembers(parseRecord(data) ?? {})
  // Decides how the difference is worded: counts 3 and 3 leave one value in the set, so the
  // contents are said to differ. With 3 and 2, the member counts are.
  const haveSameMemberCount = new Set(memberRows.map(countRowMembers)).size === 1
  const createKeepChoice = (row: StoredHouseholdRow) => {
    const memberCount = countRowMembers(row)
    // Keeping this row removes all the others, so their members are pooled and compared with its
    // own. If one row has A and B and another has B and C, keeping the first warns about C.
    const otherMembers = memberRows
      .filter((other) => other !== row)
      .flatMap((other) => getMembers(other.data) ?? [])
    const missingNames = resolveFamilyMemberMissingNames(otherMembers, getMembers(row.data))
    // A negative count stands for an unknown number of members, so the label says that instead of
    // showing it.
    return {
      key: getKeepChoiceKey(row),
      label: `保留该档案（${memberCount < 0 ? '成员数未知' : `${memberCount}人`}·${row.uploadStatus || '状态未知'}）`,
      tip: missingNames && `移除：${missingNames}`,
    }
  }
  // The suggested row is moved to the front, because the first choice is the default. Rows are
  // compared by reference, so it has to be one of the objects in `memberRows`; a copy would be
  // offered twice.
  const otherRows = memberRows.filter((row) => row !== suggestedKeepRow)
  return {
    conflictId: `family_dedupe_member_shrink_${index}`,
    conflictTitle: `同户主重复档案：${suggestedKeepRow.headResidentName || UNKNOWN_HEAD_TEXT}`,
    conflictDetailText: [
      `该户主在本机存在 ${memberRows.length} 条档案，且各条${haveSameMemberCount ? '内容' : '成员数'}不一致，需要您决定保留哪条。`,
      '未保留的条目将被移除（保留的档案删除之后，才能在"恢复已删数据"中找回）；保留的档案若与服务器数据不一致，会标记为"未上传"待您重新上传。',
    ].join('\n'),
    choices: [suggestedKeepRow, ...otherRows].map(createKeepChoice),
  }
}
