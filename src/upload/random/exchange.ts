/** How a tablet exchanges records with the server, also if the network fails or the application is closed. */
import { expect } from 'vitest'
import { toServer } from '@/api/server'
import { sqlModel } from '@/database/connection'
import { prepareDatabase } from '@/database/ready'
import { restoreWronglyRevertedRowsToUploaded } from '@/database/upkeep/reverted-rows'
import { platform } from '@/platform'
import { parseRecord } from '@/records/stored-record'
import { type HouseholdConflicts, resolveFamilyFileMemberShrinkConflicts } from '@/sync/conflicts/resolve'
import type { ConflictDecisions, SyncConflict } from '@/sync/conflicts/types'
import { downloadRecordsOfKind } from '@/sync/download/download-kind'
import { createKindProgress } from '@/sync/progress'
import { uploadRecords } from '../upload'
import { checkDownloadedRecords, checkTypedValues, checkUploadedRecord, isTypedValueKept } from './checks'
import { editRecord } from './edits'
import { findRow, getForm, logEvent, type Row, readRows, type Simulation } from './simulation'

/**
 * Uploads one row over a network that may fail, then clears only the typed values that this upload
 * carried. After a failure the typed values and `seenRecords` stay as they are, so later checks
 * still expect the doctor's changes.
 */
export async function uploadRecord(simulation: Simulation, row: Row): Promise<void> {
  const { kind, random, server, tablet } = simulation
  const { typedValues, seenRecords } = tablet
  // A copy, because an edit in `beforeReply` changes the live map while the upload is under way.
  const sentValues = new Map(typedValues.get(row.id))
  // The upload would treat a failed assertion as a network failure.
  let checkError: unknown
  server.onReceive = (form, replacedRecord) => {
    try {
      checkUploadedRecord(simulation, row.id, form, replacedRecord)
    } catch (error) {
      // Keeps the first failure; it is thrown once the upload has returned.
      checkError ??= error
    }
  }
  // 'drops' fails before the server stores anything, 'loses the answer' only after it has stored
  // the record and `beforeReply` has run.
  server.network = random.pick(['works', 'works', 'works', 'loses the answer', 'drops'])
  // The doctor may edit the record during its upload.
  server.beforeReply = async () => {
    // Reads the row anew, as `row` holds the state from before the upload. It may also be gone by
    // now.
    const currentRow = await findRow(simulation, row.id)
    if (currentRow && random.happens(0.2)) await editRecord(simulation, currentRow)
  }
  logEvent(simulation, `uploads ${row.id}, the network ${server.network}`, getForm(row))
  const { success, message } = await uploadRecords(kind.name, [row], {
    silent: true,
    ask: (conflicts) => decideAtRandom(simulation, conflicts),
  })
  logEvent(simulation, message)
  // Comes before the test of `success`, so that a failed check surfaces even when the network lost
  // the answer.
  if (checkError) throw checkError
  if (!success) return
  const typedValuesOfRow = typedValues.get(row.id)
  // Compares entries by identity, not by value. If 'note 5' was sent and 'note 6' typed into the
  // same field meanwhile, the field holds a new object, which must stay because the server hasn't
  // received it.
  for (const [field, typedValue] of sentValues)
    if (typedValuesOfRow?.get(field) === typedValue) typedValuesOfRow.delete(field)
  if (!typedValuesOfRow?.size) typedValues.delete(row.id)
  // The identifier is read from the stored row, since `row` may date from before the server
  // assigned one.
  const serverId = String((await findRow(simulation, row.id))?.itemId)
  seenRecords.set(serverId, server.records.get(serverId) ?? {})
}

/** Decides each conflict at random. The decision replaces the members that the doctor has entered. */
async function decideAtRandom(
  { random, tablet }: Simulation,
  conflicts: SyncConflict[],
): Promise<ConflictDecisions> {
  // Goes through all rows of the tablet, not only those in conflict. Deleting from a Map while
  // iterating over it is allowed.
  for (const typedValues of tablet.typedValues.values())
    for (const [field, { listKey }] of typedValues)
      if (listKey === 'familyMemberList') typedValues.delete(field)
  return Object.fromEntries(
    conflicts.map(({ conflictId, choices }) => [conflictId, random.pick(choices).key]),
  )
}

/**
 * Downloads once and returns the open conflicts without deciding them.
 */
async function synchronise(simulation: Simulation): Promise<HouseholdConflicts> {
  const { downloadKind, server, tablet } = simulation
  const credentials = { account: tablet.name, password: '', passwordMd5: 'x' }
  const source = toServer({ ...credentials, posturl: 'http://server', tongbType: 0 })
  const progress = createKindProgress(downloadKind.title)
  logEvent(simulation, 'synchronises', server.getVisibleRecords())
  const { conflicts } = await downloadRecordsOfKind(downloadKind, source, progress)
  expect(progress.state).toBe('done')
  // Adds or replaces entries only, so a record that the server has since deleted remains in
  // `seenRecords`.
  for (const record of server.getVisibleRecords()) tablet.seenRecords.set(String(record.id), record)
  // Households that wait for a decision don't count as seen.
  for (const { localRow } of conflicts.shrunk) tablet.seenRecords.delete(String(localRow.itemId))
  // The check works with the marks from before this download. Those set afterwards count from the
  // next check on.
  await checkTypedValues(simulation)
  await markArrivedValues(simulation)
  return conflicts
}

/** Marks typed values that the server has. A colleague may have entered the same value as this doctor. */
async function markArrivedValues(simulation: Simulation): Promise<void> {
  for (const row of await readRows(simulation)) {
    // Without a server copy, an uploaded row's own form stands in for it. Other rows have nothing
    // to compare with, so their values stay unmarked.
    const serverRecord =
      parseRecord(row.serverData) ?? (row.uploadStatus === '已上传' ? getForm(row) : undefined)
    for (const [field, typedValue] of simulation.tablet.typedValues.get(row.id) ?? [])
      if (serverRecord && isTypedValueKept(serverRecord, field, typedValue)) typedValue.hasArrived = true
  }
}

async function synchroniseAndDecide(simulation: Simulation): Promise<void> {
  const { typedValues } = simulation.tablet
  // Conflicts may be decided in rounds 1 to 3. If round 4 still finds some, the expectation below
  // fails.
  for (let round = 1; ; round++) {
    const conflicts = await synchronise(simulation)
    if (!conflicts.duplicate.length && !conflicts.shrunk.length) break
    // A decision may lead to another question, but not endlessly.
    expect(round, 'rounds of questions').toBeLessThan(4)
    await resolveFamilyFileMemberShrinkConflicts(conflicts, (questions) =>
      decideAtRandom(simulation, questions),
    )
    // A decision can remove rows, and typed values without a row could no longer be checked.
    const remainingIds = (await readRows(simulation)).map(({ id }) => id)
    for (const id of typedValues.keys()) if (!remainingIds.includes(id)) typedValues.delete(id)
  }
}

/** Synchronises twice. The second time must change nothing. */
export async function synchroniseAndCheck(simulation: Simulation): Promise<void> {
  // Reads deleted rows too, unlike `readRows`, so a repeated download may not alter those either.
  // The fixed order keeps the comparison independent of storage order.
  const readAllRows = () => sqlModel(`SELECT * FROM ${simulation.table} ORDER BY id`)
  await synchroniseAndDecide(simulation)
  await checkDownloadedRecords(simulation)
  const rowsBefore = await readAllRows()
  await synchronise(simulation)
  expect(await readAllRows(), 'after the same download again').toEqual(rowsBefore)
}

/**
 * Repeats the start-up work on the current tablet's database. What the doctor has typed is still
 * expected afterwards.
 */
export async function restartApplication(simulation: Simulation): Promise<void> {
  logEvent(simulation, 'starts again')
  await prepareDatabase()
  await restoreWronglyRevertedRowsToUploaded()
}

/** Ends the application during a synchronisation. The next start has to undo the unfinished part. */
export async function interruptSynchronisation(simulation: Simulation): Promise<void> {
  const { sqlite } = platform
  const { query, run, runMany } = sqlite
  // The three wrapped functions share this counter. With 2, two calls succeed, and the third and
  // all later ones throw; with 0, the first already fails.
  let remainingCalls = simulation.random.int(0, 40)
  const failWhenKilled = <Args extends unknown[], T>(call: (...args: Args) => Promise<T>) => {
    return async (...args: Args) => {
      if (remainingCalls-- <= 0) throw new Error('killed')
      return call(...args)
    }
  }
  Object.assign(sqlite, {
    query: failWhenKilled(query),
    run: failWhenKilled(run),
    runMany: failWhenKilled(runMany),
  })
  // Swallows every error, failed expectations included. With enough calls left, the
  // synchronisation may also finish normally.
  await synchronise(simulation).catch(() => {})
  // Must precede the restart: the counter is used up by then, so the wrapped functions would make
  // the start fail too.
  Object.assign(sqlite, { query, run, runMany })
  await restartApplication(simulation)
}
