/** Downloads the reference data and all selected kinds of records in parallel. */

import { type SyncServer, toServer } from '@/api/server'
import { runPostSyncSoftDeletePurge } from '@/database/upkeep/purge'
import { checkSyncServer } from './another-server/check-server'
import { resolveFamilyFileMemberShrinkConflicts } from './conflicts/resolve'
import type { AskAboutConflicts } from './conflicts/types'
import { fillColumnsFromArchives } from './download/archives'
import { downloadRecordsOfKind } from './download/download-kind'
import { downloadKinds } from './download/kinds'
import { requeueHeadsWithoutHouseNumber } from './house-numbers'
import { notifySyncedOrphanRevertedSummary } from './merge/missing-rows'
import { createKindProgress, createSyncStep, syncProgress } from './progress'
import { fetchAllReferenceData } from './reference/fetch-reference'
import { referenceRequests } from './reference/requests'
import { isExclusiveTaskRunning, runExclusive } from './run-exclusive'
import { REFERENCE_DATA_CODE, type SyncForm, saveSyncForm } from './sync-form'

/** Options of the synchronisation form. */
const ARCHIVE_AND_HOUSEHOLD_CODES = ['2', '3']
/** Gives the doctor time to read the result before the popup closes. */
const RESULT_DISPLAY_MS = 2_500

/**
 * Kept outside the function so that the next synchronisation can cancel it. Otherwise the timer of
 * one run could uncover the page in the middle of the next.
 */
let closePopupTimer: ReturnType<typeof setTimeout> | undefined

async function downloadRecords(
  server: SyncServer,
  selectedCodes: readonly string[],
  askAboutConflicts: AskAboutConflicts,
): Promise<void> {
  // Keeps the order of `downloadKinds`, whatever the order of the codes in the form. The progress
  // entries are built from the same list, so the index `i` below fits both.
  const selectedKinds = downloadKinds.filter(({ code }) => selectedCodes.includes(code))
  syncProgress.records = selectedKinds.map(({ title }) => createKindProgress(title))
  syncProgress.coversPage = selectedKinds.length > 0
  if (!selectedKinds.length) return
  if (isExclusiveTaskRunning()) for (const kind of syncProgress.records) kind.text = '等待上传结束'
  try {
    // All downloads share one exclusive task. If one of them rejects, the steps after it are
    // skipped, but the popup still closes.
    const downloadResults = await runExclusive(() =>
      Promise.all(
        selectedKinds.map(async (kind, i) => {
          const result = await downloadRecordsOfKind(kind, server, syncProgress.records[i]!)
          // Doesn't wait for the doctor's decisions, because no upload could run until then.
          void resolveFamilyFileMemberShrinkConflicts(result.conflicts, askAboutConflicts)
          return result
        }),
      ),
    )
    // Runs after all downloads, so that archives of the same run are there already, whichever kind
    // finished first. It covers the kinds that weren't selected, too.
    for (const kind of downloadKinds) await fillColumnsFromArchives(kind)
    const areAllDone = syncProgress.records.every(({ state }) => state === 'done')
    // The search for households without a number compares archives with households, so both must
    // be fresh. With the codes 2 and 6 it is skipped, with 2, 3 and 6 it runs, unless a kind isn't
    // done.
    if (areAllDone && ARCHIVE_AND_HOUSEHOLD_CODES.every((code) => selectedCodes.includes(code)))
      await requeueHeadsWithoutHouseNumber()
    void runPostSyncSoftDeletePurge()
    void notifySyncedOrphanRevertedSummary(downloadResults.reduce((sum, { reverted }) => sum + reverted, 0))
  } finally {
    closePopupTimer = setTimeout(() => {
      syncProgress.coversPage = false
    }, RESULT_DISPLAY_MS)
  }
}

/** Does nothing if a synchronisation is already running. */
export async function synchronise(
  form: SyncForm,
  askAboutConflicts: AskAboutConflicts = () => undefined,
): Promise<void> {
  // No `await` stands between this check and the next line, so two calls in quick succession can't
  // both pass.
  if (syncProgress.running) return
  syncProgress.running = true
  const server = toServer(form)
  try {
    const failureText = await checkSyncServer(server, form)
    if (failureText) {
      // Shown as a single failed step, even if no reference data was selected, because nothing has
      // been downloaded at all.
      syncProgress.reference = [{ title: '全部数据', state: 'failed', text: failureText }]
      syncProgress.records = []
      return
    }
    // Has to come before `downloadRecords` covers the page again. The form is saved only now, so
    // settings that fail the check aren't kept.
    clearTimeout(closePopupTimer)
    saveSyncForm(form)
    const includesReferenceData = form.dataType.includes(REFERENCE_DATA_CODE)
    syncProgress.reference = includesReferenceData
      ? referenceRequests.map(({ title }) => createSyncStep(title))
      : []
    await Promise.all([
      includesReferenceData && fetchAllReferenceData(server, syncProgress.reference),
      downloadRecords(server, form.dataType, askAboutConflicts),
    ])
  } finally {
    syncProgress.running = false
  }
}
