/** One run: the reference data and every chosen kind of records, side by side. */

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

/** Archives and households. */
const ABOUT_HOUSEHOLDS = ['2', '3']
/** Long enough to read what came of it. */
const RESULT_SHOWN_MS = 2_500

let closing: ReturnType<typeof setTimeout> | undefined

async function downloadRecords(
  server: Server,
  chosen: readonly string[],
  ask: AskAboutConflicts,
): Promise<void> {
  const kinds = downloadKinds.filter(({ code }) => chosen.includes(code))
  syncProgress.records = kinds.map(({ title }) => createKindProgress(title))
  syncProgress.coversPage = kinds.length > 0
  if (!kinds.length) return
  if (isTaskRunning()) for (const kind of syncProgress.records) kind.text = '等待上传结束'
  try {
    const results = await runExclusive(() =>
      Promise.all(
        kinds.map(async (kind, i) => {
          const result = await downloadRecordsOfKind(kind, server, syncProgress.records[i]!)
          // Whoever is asked can think while the other kinds arrive.
          void resolveFamilyFileMemberShrinkConflicts(result.conflicts, ask)
          return result
        }),
      ),
    )
    for (const kind of downloadKinds) await fillFromArchives(kind)
    const isDone = syncProgress.records.every(({ state }) => state === 'done')
    if (isDone && ABOUT_HOUSEHOLDS.every((code) => chosen.includes(code)))
      await requeueHeadsWithoutHouseNumber()
    void runPostSyncSoftDeletePurge()
    void notifySyncedOrphanRevertedSummary(results.reduce((sum, { reverted }) => sum + reverted, 0))
  } finally {
    closing = setTimeout(() => {
      syncProgress.coversPage = false
    }, RESULT_SHOWN_MS)
  }
}

/** Does nothing while another run is under way. */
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
    clearTimeout(closing)
    saveSyncForm(form)
    const withReference = form.dataType.includes(REFERENCE_DATA_CODE)
    syncProgress.reference = withReference ? referenceRequests.map(({ title }) => createStep(title)) : []
    await Promise.all([
      withReference && fetchReference(server, syncProgress.reference),
      downloadRecords(server, form.dataType, ask),
    ])
  } finally {
    syncProgress.running = false
  }
}
