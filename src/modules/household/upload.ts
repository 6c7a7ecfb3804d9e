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
import type { StoredRecord } from '@/records/stored-record'
import { keepLocalMembers, overwriteFamilyFileWithServerMembers } from '@/sync/conflicts/decisions'
import {
  FAMILY_MEMBER_SHRINK_CHOICE_KEEP_LOCAL,
  FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER,
} from '@/sync/conflicts/questions'
import type { SyncConflict } from '@/sync/conflicts/types'
import { requeueHeadsWithoutHouseNumber } from '@/sync/house-numbers'
import { countMembers } from '@/sync/merge/households'
import type { LocalRow } from '@/sync/merge/types'
import { pickUsableValues } from '@/upload/kind-parts'
import { adaptUploadResult, extractUploadFailMsg, getItemData, isFailItem } from '@/upload/results/results'
import type { MatchedResult, UploadKind, UploadOptions, UploadRow } from '@/upload/types'
import { uploadRecords } from '@/upload/upload'
import { createHouseholdForm } from './form'

/** Values that are always sent from the row's column, never from the record. */
const ROW_ONLY_COLUMNS = ['id', 'itemId', 'reason', 'uploadStatus', 'createDate']
/** Values that are sent from the row's column, or from the record if the column is empty. */
const PREFERRED_ROW_COLUMNS = [
  'headResidentName',
  'headCertNum',
  'houseNum',
  'familyMembers',
  'familyPhone',
  'signingStatus',
  'divisionId',
]

function mergeFamilySignUploadRow(row: UploadRow, household: StoredRecord): StoredRecord {
  const recordEntries = Object.entries(household).filter(([name]) => !ROW_ONLY_COLUMNS.includes(name))
  const rowEntries = Object.entries(row).filter(
    ([name, value]) =>
      ROW_ONLY_COLUMNS.includes(name) || (PREFERRED_ROW_COLUMNS.includes(name) && !isBlank(value)),
  )
  return Object.fromEntries([...recordEntries, ...rowEntries])
}

/** Whether the server returned fewer members than were sent. A reply without any members doesn't count. */
function isServerMissingMembers(localRecord: StoredRecord, serverRecord: StoredRecord): boolean {
  const serverMemberCount = countMembers(serverRecord)
  return serverMemberCount > 0 && serverMemberCount < countMembers(localRecord)
}

function createMissingMembersConflict({ sent, result }: MatchedResult, index: number): SyncConflict {
  const { headResidentName, headCertNum } = sent.row
  const serverRecord = getItemData(result)
  const missingMemberNames = resolveFamilyMemberMissingNames(
    sent.form.familyMemberList,
    serverRecord.familyMemberList,
  )
  return {
    conflictId: `family_member_shrink_${sent.id}_${index}`,
    conflictTitle: `${headResidentName || '未知户主'}${headCertNum ? `（${headCertNum}）` : ''}`,
    conflictDetailText: [
      `本机录入 ${countMembers(sent.form)} 名成员，服务器仅返回 ${countMembers(serverRecord)} 名。`,
      missingMemberNames && `服务器缺少：${missingMemberNames}。`,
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

/**
 * If the server returned fewer members than were sent, asks the doctor which list to keep. Without an answer, the device
 * keeps its own.
 */
async function resolveMissingMembers(
  results: readonly MatchedResult[],
  { ask }: UploadOptions,
): Promise<string[]> {
  const incompleteResults = results.filter(({ sent, result }) =>
    isServerMissingMembers(sent.form, getItemData(result)),
  )
  if (!incompleteResults.length) return []
  const conflicts = incompleteResults.map(createMissingMembersConflict)
  const selectedChoices = await ask?.(conflicts)
  const householdCounts = { withServerMembers: 0, withLocalMembers: 0 }
  for (const [i, { sent, result }] of incompleteResults.entries()) {
    // Reads the row again: the upload has changed it, and the doctor may have edited it meanwhile.
    const [row] = await findModel<LocalRow>('familyFile', 'id = ?', [sent.id])
    if (!row) continue
    const { familyMemberList } = getItemData(result)
    if (selectedChoices?.[conflicts[i]!.conflictId] !== FAMILY_MEMBER_SHRINK_CHOICE_USE_SERVER) {
      if (await keepLocalMembers(row, { familyMemberList })) householdCounts.withLocalMembers++
    } else if (await overwriteFamilyFileWithServerMembers(row, { familyMemberList }))
      householdCounts.withServerMembers++
  }
  return [
    householdCounts.withServerMembers && `${householdCounts.withServerMembers}户已按您的选择采用服务器成员`,
    householdCounts.withLocalMembers && `${householdCounts.withLocalMembers}户保留本机数据待重新上传`,
  ].filter((text) => typeof text === 'string')
}

/**
 * Uploads the archives of household heads again if their household still has no house number. The server assigns the
 * number when it receives the head's archive, but not while it lists the head in a former household.
 */
async function requestMissingHouseNumbers(results: readonly MatchedResult[]): Promise<void> {
  if (results.every(({ result }) => isFailItem(result))) return
  const requeuedHeads = await requeueHeadsWithoutHouseNumber()
  if (requeuedHeads.length) await uploadRecords('profile', requeuedHeads, { silent: true })
}

export const householdUpload: UploadKind = {
  send: (fields, options) =>
    uploadHouseholds(fields, { ...options, accepts: (reply) => adaptUploadResult(reply).ok }),
  list: 'familyList',
  toItem: (form, row) => mergeFamilySignUploadRow(row, form),
  fields: createHouseholdForm('').cards.flatMap(({ fields }) => fields.flatMap(keysOf)),
  keyOf({ headCertNum }) {
    const headIdNumber = normalizeIdNumber(headCertNum)
    return headIdNumber ? `head:${headIdNumber}` : undefined
  },
  keepsOrder: true,
  readResult(result) {
    if (!isFailItem(result)) return result
    const { failMsg, ...data } = getItemData(result)
    return { ...result, data, failMsg: extractUploadFailMsg(result) || '未返回失败原因' }
  },
  takeOver(serverRecord, { form }, isRefused) {
    // If the server returned fewer members, the local list stays until the doctor has decided in
    // `resolveMissingMembers`.
    const { familyMemberList, ...otherValues } = serverRecord
    return pickUsableValues(
      serverRecord,
      isRefused
        ? ['id']
        : Object.keys(isServerMissingMembers(form, serverRecord) ? otherValues : serverRecord),
      form,
    )
  },
  /** Leaves out contracts that the server hasn't numbered yet. */
  confirmed: (household) => ({
    ...household,
    contractFormList: normalizeFamilyContractFormList(household.contractFormList).filter(
      (contract) => !isUnsentContract(contract),
    ),
  }),
  columns: ['houseNum'],
  // The server recognises the household by its house number, so sending it twice creates no duplicate.
  ifUnanswered: 'send-again',
  async finish(results, options) {
    await requestMissingHouseNumbers(results).catch((error) => console.error('户主档案重新上传失败', error))
    return resolveMissingMembers(results, options)
  },
  words: {
    counts: (success, fail) =>
      success && fail ? `成功：${success}条，失败：${fail}条` : fail ? '上传失败' : '上传成功',
    missing: (count) => `${count}条上传状态未确认`,
    noResults: '服务端未返回上传明细，上传状态未更新',
  },
}
