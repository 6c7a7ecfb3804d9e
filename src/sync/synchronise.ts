/** Downloads the reference data and all selected kinds of records in parallel. */

import { type Server, toServer } from '@/api/server'
import { runPostSyncSoftDeletePurge } from '@/database/upkeep/purge'
import { checkSyncServer } from './another-server/other-residents'
import { resolveFamilyFileMemberShrinkConflicts } from './conflicts/resolve'
import type { AskAboutConflicts } from './conflicts/types'
import { fillFromArchives } from './download/archives'
import { downloadRecordsOfKind } from './download/download-kind'
import { downloadKinds } from './download/kinds'
import { isTaskRunning, runExclusive } from './in-turn'
import { notifySyncedOrphanRevertedSummary } from './merge/orphans'
import { createKindProgress, createStep, syncProgress } from './progress'
import { fetchReference } from './reference/fetch-reference'
import { referenceRequests } from './reference/requests'
import { REFERENCE_DATA_CODE, type SyncForm, saveSyncForm } from './sync-form'
import { requeueHeadsWithoutHouseNumber } from './unnumbered'

/** Codes of archives and households. */
const HOUSEHOLD_DATA_CODES = ['2', '3']
/** Time to read the result before it disappears. */
const RESULT_SHOWN_MS = 2_500

let closeTimer: ReturnType<typeof setTimeout> | undefined

async function downloadRecords(
  server: Server,
  selectedCodes: readonly string[],
  ask: AskAboutConflicts,
): Promise<void> {
  const kinds = downloadKinds.filter(({ code }) => selectedCodes.includes(code))
  syncProgress.records = kinds.map(({ title }) => createKindProgress(title))
  syncProgress.coversPage = kinds.length > 0
  if (!kinds.length) return
  if (isTaskRunning()) for (const kind of syncProgress.records) kind.text = '等待上传结束'
  try {
    const results = await runExclusive(() =>
      Promise.all(
        kinds.map(async (kind, i) => {
          const result = await downloadRecordsOfKind(kind, server, syncProgress.records[i]!)
          // Doesn't wait for the doctor's decisions, so that the other kinds are downloaded meanwhile.
          void resolveFamilyFileMemberShrinkConflicts(result.conflicts, ask)
          return result
        }),
      ),
    )
    for (const kind of downloadKinds) await fillFromArchives(kind)
    const isDone = syncProgress.records.every(({ state }) => state === 'done')
    if (isDone && HOUSEHOLD_DATA_CODES.every((code) => selectedCodes.includes(code)))
      await requeueHeadsWithoutHouseNumber()
    void runPostSyncSoftDeletePurge()
    void notifySyncedOrphanRevertedSummary(results.reduce((sum, { reverted }) => sum + reverted, 0))
  } finally {
    closeTimer = setTimeout(() => {
      syncProgress.coversPage = false
    }, RESULT_SHOWN_MS)
  }
}

/** Does nothing if a synchronisation is already running. */
export async function synchronise(form: SyncForm, ask: AskAboutConflicts = () => undefined): Promise<void> {
  if (syncProgress.running) return
  syncProgress.running = true
  const server = toServer(form)
  try {
    const refusal = await checkSyncServer(server, form)
    if (refusal) {
      syncProgress.reference = [{ title: '全部数据', state: 'failed', text: refusal }]
      syncProgress.records = []
      return
    }
    clearTimeout(closeTimer)
    saveSyncForm(form)
    const includesReference = form.dataType.includes(REFERENCE_DATA_CODE)
    syncProgress.reference = includesReference ? referenceRequests.map(({ title }) => createStep(title)) : []
    await Promise.all([
      includesReference && fetchReference(server, syncProgress.reference),
      downloadRecords(server, form.dataType, ask),
    ])
  } finally {
    syncProgress.running = false
  }
}
