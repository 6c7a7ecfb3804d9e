/** The household that comes back with an archive: its number, or the whole household when the device has none. */
import { generateLocalRowId } from '@/common/row-id'
import { isRecord } from '@/common/values'
import type { Tx } from '@/database/operations'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import type { StoredRecord } from '@/records/stored'
import { toFamilyFile } from '@/sync/download/to-rows'

export interface HouseholdAnswer {
  /** Of the archive's resident. */
  certNumId: unknown
  /** The archive as the platform returned it. */
  record: StoredRecord
}

async function keepHousehold(tx: Tx, certNumId: unknown, family: StoredRecord): Promise<void> {
  const { houseNum, headCertNum } = family
  /** An empty number names no household. */
  const find = async (column: 'houseNum' | 'headCertNum', value: unknown) =>
    value
      ? tx.sqlModel<{ id: number }>(
          `SELECT id FROM familyFile WHERE ${column} = ? AND ${notDeletedCondition()}`,
          [value],
        )
      : []
  if ((await find('houseNum', houseNum)).length) return
  for (const head of [certNumId, headCertNum]) {
    const known = await find('headCertNum', head)
    if (!known.length) continue
    for (const { id } of known) await tx.editRow('familyFile', id, { houseNum })
    return
  }
  await tx.addModel('familyFile', { id: generateLocalRowId(), ...toFamilyFile(family, undefined) })
}

/** One after the other: two residents of a household bring the same one. */
export async function keepHouseholds(answers: readonly HouseholdAnswer[]): Promise<void> {
  for (const { certNumId, record } of answers) {
    const { family } = record
    if (!isRecord(family) || !family.houseNum) continue
    try {
      await runInTransaction((tx) => keepHousehold(tx, certNumId, family))
    } catch (error) {
      console.error('家庭档案保存失败', error)
    }
  }
}
