import { explainFailure, explainRefusal, type Server } from '@/api/server'
import { $toast } from '@/common/toast'
import { isRecord } from '@/common/values'
import { waitForSqliteReady } from '@/database/ready'
import type { SyncStep } from '../progress'
import { type ReferenceRequest, referenceRequests } from './requests'
import { saveRegions } from './system-data'

/** Any list may have a null among its entries, at any depth, and every page would have to expect it. */
function withoutGaps(value: unknown): unknown {
  if (Array.isArray(value)) return value.filter((entry) => entry !== null).map(withoutGaps)
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, withoutGaps(member)]))
}

async function fetchOne({ path, timeout, keep, toasts }: ReferenceRequest, server: Server, step: SyncStep) {
  const end = (state: SyncStep['state'], text: string, toast?: string) => {
    step.state = state
    step.text = text
    if (toast) $toast(toast)
  }
  step.state = 'running'
  try {
    const answer = await server.call(path, { timeout })
    if (!answer.ok) {
      const reason = explainRefusal(answer)
      return end('failed', reason, toasts.refused?.(answer, reason))
    }
    // Some of it is kept in the database. Without one the doctor can log in all the same.
    await waitForSqliteReady().catch(() => {})
    if (await keep(withoutGaps(answer.data), server)) end('done', '已同步完成', toasts.done)
    else end('failed', '服务器没有返回数据，继续使用原有的')
  } catch (error) {
    console.error('同步失败', path, error)
    const reason = explainFailure(error)
    end('failed', reason, toasts.failed(reason))
  }
}

/** One after the other; what fails doesn't keep the next from being fetched. */
export async function fetchReference(server: Server, steps: readonly SyncStep[]): Promise<void> {
  for (const [i, request] of referenceRequests.entries()) await fetchOne(request, server, steps[i]!)
  await saveRegions()
}
