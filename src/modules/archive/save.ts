/** Stores an archive. The household and the first visits that follow from it come after it, each by itself. */
import { getCompeleteData } from '@/common/completeness'
import { errorText } from '@/common/errors'
import { generateLocalRowId } from '@/common/row-id'
import { text } from '@/common/values'
import { findModel } from '@/database/connection'
import { notDeletedCondition } from '@/database/soft-delete'
import { runInTransaction } from '@/database/write-queue'
import { profile } from '@/records/archive'
import { DISEASES } from '@/records/kinds'
import { readRecord, type StoredRecord } from '@/records/stored'
import { createFirstVisit } from './first-visits'
import type { FirstVisit } from './form'
import { keepHousehold } from './household'

/** By these the server knows one particular archive. */
const SERVER_KEYS = ['id', 'versionNo', 'infoNum', 'barcodeNum', 'inputter', 'inputterId']

export const completenessOf = (record: StoredRecord): string => getCompeleteData(record, profile)

/** What an archive for another person may take over from this one. */
export const withoutServerKeys = (record: StoredRecord): StoredRecord =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !SERVER_KEYS.includes(key)))

/**
 * Answers the row and its record as they are stored now. An upload may have brought the server's identifiers while
 * the form was open; those of the row count.
 */
export async function saveArchive(
  form: StoredRecord,
  id: number | undefined,
): Promise<{ id: number; record: StoredRecord }> {
  return runInTransaction(async (tx) => {
    const [row] =
      id === undefined
        ? []
        : await tx.sqlModel<{ data: string }>(
            `SELECT data FROM profile WHERE id = ? AND ${notDeletedCondition()}`,
            [id],
          )
    if (id !== undefined && !row) throw new Error('这份档案已不存在，可能已被删除')
    const stored = row && readRecord(row.data)
    const given = Object.fromEntries(
      SERVER_KEYS.flatMap((key) => (stored && key in stored ? [[key, stored[key]]] : [])),
    )
    const record: StoredRecord = { id: '', infoNum: '', ...withoutServerKeys(form), ...given }
    record.compeleteRate = completenessOf(record)
    const columns = {
      infoNum: text(record.infoNum),
      certNumId: text(record.certNumId),
      barcodeNum: text(record.barcodeNum),
      residentName: text(record.residentName),
      uploadStatus: '未上传',
      syncOrphanRevertedToNotUploadedAt: null,
      reason: '',
      compeleteRate: text(record.compeleteRate),
      lastTime: Date.now(),
      divisionId: text(record.divisionId),
      specPopClass: text(record.specPopClass),
      data: JSON.stringify(record),
    }
    const savedId = id ?? generateLocalRowId()
    if (id === undefined) await tx.addModel('profile', { id: savedId, ...columns })
    else await tx.editRow('profile', savedId, columns)
    return { id: savedId, record }
  })
}

interface Step {
  run: () => Promise<string | undefined>
  failed: string
}

/** What else the archive brings about. Each step says what it did, and one that fails doesn't keep the others back. */
export async function followArchive(
  record: StoredRecord,
  visits: readonly FirstVisit[],
): Promise<{ done: string[]; failed: string[] }> {
  const steps: Step[] = [
    ...(record.householderRel === 'y'
      ? [{ run: () => keepHousehold(record), failed: '新建家庭档案 出错啦' }]
      : []),
    ...visits.map((visit) => ({
      run: async () =>
        (await createFirstVisit(visit, record)) ? `已创建${DISEASES[visit].name}随访` : undefined,
      failed: `创建${DISEASES[visit].name}随访出错啦`,
    })),
  ]
  const done: string[] = []
  const failed: string[] = []
  for (const { run, failed: message } of steps) {
    try {
      const told = await run()
      if (told) done.push(told)
    } catch (error) {
      console.error(message, errorText(error))
      failed.push(message)
    }
  }
  return { done, failed }
}

export async function archiveWithId(id: unknown): Promise<StoredRecord | undefined> {
  const [row] = await findModel<{ data: string }>('profile', `id = ? AND ${notDeletedCondition()}`, [id])
  return row && readRecord(row.data)
}
