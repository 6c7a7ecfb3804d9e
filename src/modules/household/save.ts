import { formatTime, readTime } from '@/common/dates'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { FORM_LOST } from '@/database/recovery'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import {
  buildFamilySignMembersText,
  CHANGED_HERE,
  type FamilyContract,
  type Household,
  readHousehold,
  resolveFamilyContractLatestTermEndTimestamp,
} from '@/records/household'

/** What the server shows in its lists: only a change here makes the household wait for its upload again. */
const SUMMARY = [
  'headCertNum',
  'headResidentName',
  'houseNum',
  'familyMembers',
  'detailAddr',
  'familyPhone',
  'signingStatus',
  'divisionId',
] as const

/** An upload may have given numbers to the contracts while the page was open. */
function withServerNumbers(contract: FamilyContract, stored: readonly FamilyContract[]): FamilyContract {
  if (contract.no) return contract
  const sent = stored.find(({ no, signaTime }) => no && signaTime === contract.signaTime)
  return sent ? { ...contract, id: sent.id, no: sent.no } : contract
}

/** Answers the row's id and the household as it is stored now. */
export function saveHousehold(
  household: Household,
  id: number | undefined,
): Promise<{ id: number; household: Household }> {
  return runInTransaction(async (tx) => {
    const [row] =
      id === undefined
        ? []
        : await tx.sqlModel<Record<string, unknown>>(
            `SELECT ${SUMMARY.join()}, uploadStatus, reason, data FROM familyFile
             WHERE id = ? AND ${notDeletedCondition()}`,
            [id],
          )
    if (id !== undefined && !row) throw new Error('该家庭档案已删除或不存在')
    const stored = row && readHousehold(row.data)
    // The merge with the server's households takes the later version, whatever this device's clock says.
    const now = Math.max(Date.now(), (readTime(household.updateTime, 'local') ?? 0) + 1000)
    const saved: Household = {
      ...household,
      id: stored?.id ?? household.id,
      houseNum: stored?.houseNum || household.houseNum || '',
      infoModStat: CHANGED_HERE,
      handeTime: formatTime(now),
      familyMemberList: household.familyMemberList.map((member) => ({ ...member, modState: CHANGED_HERE })),
      contractFormList: household.contractFormList.map((contract) =>
        withServerNumbers(contract, stored?.contractFormList ?? []),
      ),
    }
    const summary = {
      ...Object.fromEntries(SUMMARY.map((column) => [column, saved[column] ?? ''])),
      familyMembers: buildFamilySignMembersText(saved.familyMemberList),
    } as Record<(typeof SUMMARY)[number], unknown>
    const isSame =
      row !== undefined &&
      row.reason !== FORM_LOST &&
      SUMMARY.every((column) => row[column] === summary[column])
    const columns = {
      ...summary,
      itemId: text(saved.id),
      assesDoc: text(saved.assesDoc),
      signingTime: resolveFamilyContractLatestTermEndTimestamp(saved.contractFormList),
      createDate: Date.now(),
      uploadStatus: (isSame && text(row?.uploadStatus)) || '未上传',
      reason: isSame ? text(row?.reason) : '',
      syncOrphanRevertedToNotUploadedAt: null,
      data: JSON.stringify(saved),
    }
    const savedId = id ?? generateLocalRowId()
    if (id === undefined) await tx.addModel('familyFile', { id: savedId, ...columns })
    else await tx.editRow('familyFile', id, columns)
    return { id: savedId, household: saved }
  })
}
