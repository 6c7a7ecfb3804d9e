/**
 * Asks whether a new server has the same residents as this device. If it has others, such as after a training with
 * made-up residents, the stored records are deleted first, so that they don't reach the new server.
 */
import { explainFailure, explainRefusal, type SyncServer } from '@/api/server'
import { withLoadingMask } from '@/common/loading-mask'
import { toRecords } from '@/common/values'
import { businessTables, findBusinessTable } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { readExams } from '@/database/exams'
import { collectDataOps } from '@/database/recovery'
import { countRows } from '@/database/soft-delete'
import { readSpecialArchives } from '@/database/special-archives'
import { platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { describeLoss, describeUnsentCount, describeUnsentRows } from '../empty-tables'
import { referenceRequests } from '../reference/requests'
import { runExclusive } from '../run-exclusive'
import { REFERENCE_DATA_CODE, type SyncForm, saveSyncForm } from '../sync-form'
import { deleteAllDataAndRestart } from './delete-all-data'
import { addRecordSource, isSourceOfRecords } from './sources'

const tables = Object.values(businessTables)

/** Describes unsent records that aren't in the business tables, and dietary follow-ups, which are never uploaded. */
const describeUnsentOutsideTables = (): Promise<string>[] => [
  describeUnsentCount(recordKinds.dietary.name, () => countRows('tcm_dietary_followup')),
  ...Object.values<RecordKind>(recordKinds).map(({ name, storedAs, examsIn }) =>
    describeUnsentCount(name, () => {
      if (storedAs) return readSpecialArchives(storedAs).length
      return examsIn ? readExams(examsIn).filter(({ statusName }) => statusName !== '已上传').length : 0
    }),
  ),
]

/** Includes deleted records and those in the journal, because they could be restored. */
async function hasRecords(): Promise<boolean> {
  const hasRowsCondition = tables.map(({ table }) => `EXISTS (SELECT 1 FROM ${table})`).join(' OR ')
  const [result] = await sqlModel<{ isFilled: number }>(`SELECT ${hasRowsCondition} AS isFilled`)
  if (result?.isFilled || (await Promise.all(describeUnsentOutsideTables())).some(Boolean)) return true
  return (await collectDataOps()).some(({ table }) => findBusinessTable(table))
}

/**
 * Returns why no download can start, or undefined if it can. If none of this device's records came from the server, asks
 * the doctor whether it has the same residents. The server has to accept the account first, so that a mistyped address
 * changes nothing.
 */
export async function checkSyncServer(server: SyncServer, form: SyncForm): Promise<string | undefined> {
  if (isSourceOfRecords(server.posturl)) return undefined
  try {
    if (!(await hasRecords())) return undefined
    const { path, timeout } = referenceRequests[0]!
    const reply = await server.call(path, { timeout })
    if (!reply.ok) return explainRefusal(reply)
    // Without users, nobody could log in after the data was deleted.
    if (!toRecords(reply.data).length) return '服务器没有返回登录用户，请核对服务器地址'
  } catch (error) {
    return explainFailure(error)
  }
  const choice = await platform.feedback.decide<'same' | 'others'>({
    title: '这个服务器上是哪些居民？',
    content: `本机已有记录，现在要从 ${server.posturl} 同步`,
    options: [
      { answer: 'same', label: '还是本机的居民', tip: '服务器只是换了地址，本机记录保留' },
      {
        answer: 'others',
        label: '是另外的居民',
        tip: '如培训后正式使用，先清空本机的全部记录',
        tone: 'warning',
      },
    ],
    cancel: '先不同步，登录后先上传',
  })
  if (choice === 'same') return void addRecordSource(server.posturl)
  if (choice === 'others' && (await confirmDataDeletion())) await deleteDataAndSynchronise(form)
  return '没有同步，本机记录没有改动'
}

async function confirmDataDeletion(): Promise<boolean> {
  // Waits for a running upload, which may send some of the records.
  const lossText = await runExclusive(() =>
    describeLoss([...describeUnsentRows(tables), ...describeUnsentOutsideTables()]),
  )
  return platform.feedback.ask({
    title: '清空本机的全部记录',
    content: `${lossText}\n没有保存的填写也会删除。`,
    confirm: '清空并同步',
    destroys: true,
  })
}

function deleteDataAndSynchronise(form: SyncForm): Promise<void> {
  saveSyncForm({ ...form, dataType: [...new Set([REFERENCE_DATA_CODE, ...form.dataType])] })
  return withLoadingMask('正在清空…', deleteAllDataAndRestart)
}
