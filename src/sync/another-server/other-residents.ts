/**
 * Whoever changes to another server finds the same residents there, or others: after a training with made-up ones, or on
 * a tablet that has gone to another institution. Nothing of those before may reach the new server then.
 */
import { explainFailure, explainRefusal, type Server } from '@/api/server'
import { toRecords } from '@/common/values'
import { withLoadingMask } from '@/common/waiting'
import { businessTables, findBusinessTable } from '@/database/business-tables'
import { sqlModel } from '@/database/connection'
import { readExams } from '@/database/exam-entries'
import { collectDataOps } from '@/database/recovery'
import { countRows } from '@/database/soft-delete'
import { readSpecialArchives } from '@/database/special-archives'
import { platform } from '@/platform'
import { type RecordKind, recordKinds } from '@/records/kinds'
import { describeLoss, describeUnsent, describeUnsentRows } from '../empty-tables'
import { runExclusive } from '../in-turn'
import { referenceRequests } from '../reference/requests'
import { REFERENCE_DATA_CODE, type SyncForm, saveSyncForm } from '../sync-form'
import { deleteAllDataAndRestart } from './empty-device'
import { addRecordSource, isSourceOfRecords } from './sources'

const tables = Object.values(businessTables)

/** What waits in lists in storage, and the follow-ups that no server takes. */
const describeOthers = (): Promise<string>[] => [
  describeUnsent(recordKinds.dietary.name, () => countRows('tcm_dietary_followup')),
  ...Object.values<RecordKind>(recordKinds).map(({ name, storedAs, examsIn }) =>
    describeUnsent(name, () => {
      if (storedAs) return readSpecialArchives(storedAs).length
      return examsIn ? readExams(examsIn).filter(({ statusName }) => statusName !== '已上传').length : 0
    }),
  ),
]

/** Also deleted ones, and those of emptied tables: the journal would bring them back. */
async function hasRecords(): Promise<boolean> {
  const isFilled = tables.map(({ table }) => `EXISTS (SELECT 1 FROM ${table})`).join(' OR ')
  const [found] = await sqlModel<{ isFilled: number }>(`SELECT ${isFilled} AS isFilled`)
  if (found?.isFilled || (await Promise.all(describeOthers())).some(Boolean)) return true
  return (await collectDataOps()).some(({ table }) => findBusinessTable(table))
}

/**
 * Where no record of this device came from, the doctor says whose the server has. Answers why nothing may be fetched. An
 * address that was mistyped changes nothing: its server has to know the account first.
 */
export async function checkSyncServer(server: Server, form: SyncForm): Promise<string | undefined> {
  if (isSourceOfRecords(server.posturl)) return undefined
  try {
    if (!(await hasRecords())) return undefined
    const { path, timeout } = referenceRequests[0]!
    const answer = await server.call(path, { timeout })
    if (!answer.ok) return explainRefusal(answer)
    // On an emptied device nobody could log in without them.
    if (!toRecords(answer.data).length) return '服务器没有返回登录用户，请核对服务器地址'
  } catch (error) {
    return explainFailure(error)
  }
  const whose = await platform.feedback.decide<'same' | 'others'>({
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
  if (whose === 'same') return void addRecordSource(server.posturl)
  if (whose === 'others' && (await mayEmpty())) await beginAnew(form)
  return '没有同步，本机记录没有改动'
}

async function mayEmpty(): Promise<boolean> {
  // An upload may still be under way.
  const loss = await runExclusive(() => describeLoss([...describeUnsentRows(tables), ...describeOthers()]))
  return platform.feedback.ask({
    title: '清空本机的全部记录',
    content: `${loss}\n没有保存的填写也会删除。`,
    confirm: '清空并同步',
    destroys: true,
  })
}

function beginAnew(form: SyncForm): Promise<void> {
  saveSyncForm({ ...form, dataType: [...new Set([REFERENCE_DATA_CODE, ...form.dataType])] })
  return withLoadingMask('正在清空…', deleteAllDataAndRestart)
}
