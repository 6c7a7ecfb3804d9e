import { uploadHouseholds } from '@/api/endpoints'
import { normalizeIdNumber } from '@/common/id-card'
import { isBlank } from '@/common/values'
import { findModel } from '@/database/connection'
import { keysOf } from '@/forms/types'
import {
  isUnsentContract,
  normalizeFamilyContractFormList,
  resolveFamilyMemberMissingNames,
} from '@/records/household'
import type { StoredRecord } from '@/records/stored'
import { keepFamilyFileMembers, overwriteFamilyFileWithServerMembers } from '@/sync/conflicts/decisions'
import {
  FAMILY_MEMBER_SHRINK_CHOICE_KEEP_LOCAL,
  FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER,
} from '@/sync/conflicts/questions'
import type { SyncConflict } from '@/sync/conflicts/types'
import { countMembers } from '@/sync/merge/households'
import type { LocalRow } from '@/sync/merge/types'
import { requeueHeadsWithoutHouseNumber } from '@/sync/unnumbered'
import { adaptUploadResult, extractUploadFailMsg, getItemData, isFailItem } from '@/upload/answers/results'
import { pickNonEmpty } from '@/upload/kind-parts'
import type { MatchedResult, UploadKind, UploadOptions, UploadRow } from '@/upload/types'
import { uploadRecords } from '@/upload/upload'
import { createHouseholdForm } from './form'

/** What the row alone knows, and what it knows better than the stored record when it says anything. */
const OWN_COLUMNS = ['id', 'itemId', 'reason', 'uploadStatus', 'createDate']
const BETTER_COLUMNS = [
  'headResidentName',
  'headCertNum',
  'houseNum',
  'familyMembers',
  'familyPhone',
  'signingStatus',
  'divisionId',
]

function mergeFamilySignUploadRow(row: UploadRow, household: StoredRecord): StoredRecord {
  const others = Object.entries(household).filter(([name]) => !OWN_COLUMNS.includes(name))
  const columns = Object.entries(row).filter(
    ([name, value]) => OWN_COLUMNS.includes(name) || (BETTER_COLUMNS.includes(name) && !isBlank(value)),
  )
  return Object.fromEntries([...others, ...columns])
}

/** The server returned fewer people than the device sent. With nobody it says nothing about them. */
function hasShrunk(local: StoredRecord, server: StoredRecord): boolean {
  const returned = countMembers(server)
  return returned > 0 && returned < countMembers(local)
}

function describe({ sent, result }: MatchedResult, index: number): SyncConflict {
  const { headResidentName, headCertNum } = sent.row
  const server = getItemData(result)
  const missing = resolveFamilyMemberMissingNames(sent.form.familyMemberList, server.familyMemberList)
  return {
    conflictId: `family_member_shrink_${sent.id}_${index}`,
    conflictTitle: `${headResidentName || '未知户主'}${headCertNum ? `（${headCertNum}）` : ''}`,
    conflictDetailText: [
      `本机录入 ${countMembers(sent.form)} 名成员，服务器仅返回 ${countMembers(server)} 名。`,
      missing && `服务器缺少：${missing}。`,
      '保留本机数据：该户标记为"未上传"，重新上传即可让服务器更新为本机数据。',
      '采用服务器数据：移除本机多出的成员（移除前的成员名单只留存在本机日志中）。',
    ]
      .filter(Boolean)
      .join('\n'),
    choices: [
      { key: FAMILY_MEMBER_SHRINK_CHOICE_KEEP_LOCAL, label: '保留本机数据' },
      { key: FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER, label: '采用服务器数据' },
    ],
  }
}

/** The people of the device stay until the doctor has decided. */
async function settleMembers(answers: readonly MatchedResult[], { ask }: UploadOptions): Promise<string[]> {
  const shrunk = answers.filter(({ sent, result }) => hasShrunk(sent.form, getItemData(result)))
  if (!shrunk.length) return []
  const conflicts = shrunk.map(describe)
  const picks = await ask?.(conflicts)
  const kept = { byServer: 0, byDevice: 0 }
  for (const [i, { sent, result }] of shrunk.entries()) {
    // The answer has changed the row, and the doctor may have since.
    const [row] = await findModel<LocalRow>('familyFile', 'id = ?', [sent.id])
    if (!row) continue
    const { familyMemberList } = getItemData(result)
    if (picks?.[conflicts[i]!.conflictId] !== FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER) {
      if (await keepFamilyFileMembers(row, { familyMemberList })) kept.byDevice++
    } else if (await overwriteFamilyFileWithServerMembers(row, { familyMemberList })) kept.byServer++
  }
  return [
    kept.byServer && `${kept.byServer}户已按您的选择采用服务器成员`,
    kept.byDevice && `${kept.byDevice}户保留本机数据待重新上传`,
  ].filter((text) => typeof text === 'string')
}

/**
 * A new household gets its number with the archive of its head, unless the server still had them in the one that they
 * have left. Once it knows that they have, the archive goes up again.
 */
async function numberHouseholds(answers: readonly MatchedResult[]): Promise<void> {
  if (answers.every(({ result }) => isFailItem(result))) return
  const heads = await requeueHeadsWithoutHouseNumber()
  if (heads.length) await uploadRecords('profile', heads, { silent: true })
}

export const householdUpload: UploadKind = {
  send: (fields, options) =>
    uploadHouseholds(fields, { ...options, accepts: (reply) => adaptUploadResult(reply).ok }),
  list: 'familyList',
  toItem: (form, row) => mergeFamilySignUploadRow(row, form),
  fields: createHouseholdForm('').cards.flatMap(({ fields }) => fields.flatMap(keysOf)),
  keyOf({ headCertNum }) {
    const head = normalizeIdNumber(headCertNum)
    return head ? `head:${head}` : undefined
  },
  keepsOrder: true,
  readResult(result) {
    if (!isFailItem(result)) return result
    const { failMsg, ...data } = getItemData(result)
    return { ...result, data, failMsg: extractUploadFailMsg(result) || '未返回失败原因' }
  },
  takeOver(server, { form }, isRefused) {
    // Whether people have to go is for the doctor to say.
    const { familyMemberList, ...others } = server
    return pickNonEmpty(
      server,
      isRefused ? ['id'] : Object.keys(hasShrunk(form, server) ? others : server),
      form,
    )
  },
  /** A contract has arrived once it has its number. */
  confirmed: (household) => ({
    ...household,
    contractFormList: normalizeFamilyContractFormList(household.contractFormList).filter(
      (contract) => !isUnsentContract(contract),
    ),
  }),
  columns: ['houseNum'],
  // The server knows a household by the number that it has given it.
  ifUnanswered: 'send-again',
  async finish(answers, options) {
    await numberHouseholds(answers).catch((error) => console.error('户主档案重新上传失败', error))
    return settleMembers(answers, options)
  },
  words: {
    counts: (success, fail) =>
      success && fail ? `成功：${success}条，失败：${fail}条` : fail ? '上传失败' : '上传成功',
    missing: (count) => `${count}条上传状态未确认`,
    noResults: '服务端未返回上传明细，上传状态未更新',
  },
}
