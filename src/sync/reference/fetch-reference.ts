import { explainFailure, explainRefusal, type SyncServer } from '@/api/server'
import { $toast } from '@/common/toast'
import { isRecord } from '@/common/values'
import { waitForSqliteReady } from '@/database/ready'
import type { SyncStep } from '../progress'
import { type ReferenceDataRequest, referenceRequests } from './requests'
import { saveReceivedRegions } from './system-data'

/** Removes null entries from all lists, also nested ones, so that the pages needn't handle them. */
function omitNullEntries(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter((entry) => entry !== null).map(omitNullEntries)
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, omitNullEntries(member)]))
}

async function fetchAndSaveReference(
  { path, timeout, keep, toasts }: ReferenceDataRequest,
  server: SyncServer,
  step: SyncStep,
) {
  const endStep = (state: SyncStep['state'], text: string, toast?: string) => {
    step.state = state
    step.text = text
    if (toast) $toast(toast)
  }
  step.state = 'running'
  try {
    const reply = await server.call(path, { timeout })
    if (!reply.ok) {
      const reason = explainRefusal(reply)
      return endStep('failed', reason, toasts.refused?.(reply, reason))
    }
    // Some data goes into the database. If it can't be opened, the users are saved all the same, so that the doctor can
    // log in.
    await waitForSqliteReady().catch(() => {})
    if (await keep(omitNullEntries(reply.data), server)) endStep('done', '已同步完成', toasts.done)
    else endStep('failed', '服务器没有返回数据，继续使用原有的')
  } catch (error) {
    console.error('同步失败', path, error)
    const reason = explainFailure(error)
    endStep('failed', reason, toasts.failed(reason))
  }
}

/** Fetches all reference data, one request after the other. If one fails, it continues with the next. */
export async function fetchAllReferenceData(server: SyncServer, steps: readonly SyncStep[]): Promise<void> {
  for (const [i, request] of referenceRequests.entries())
    await fetchAndSaveReference(request, server, steps[i]!)
  await saveReceivedRegions()
}
