/**
 * Randomized test: two doctors with a tablet each, an office that changes records on the server, and a network that
 * loses replies. No change may be lost, no record duplicated, and no value overwritten that somebody else has entered.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, it, vi } from 'vitest'
import { closeDatabase } from '@/database/connection'
import { type DownloadKind, downloadKinds } from '@/sync/download/kinds'
import { checkJournal, checkTypedValues } from './checks'
import {
  changeOnServer,
  createRecord,
  deleteRecord,
  editRecord,
  moveRecord,
  saveRecordsLikeEarlierVersions,
} from './edits'
import { interruptSynchronisation, restartApplication, synchroniseAndCheck, uploadRecord } from './exchange'
import {
  createSimulation,
  eventLog,
  flushJournal,
  readRows,
  type Simulation,
  switchToTablet,
} from './simulation'

/** `SEEDS=500 npx vitest run src/upload/random` runs more simulations, and `FIRST_SEED` selects the first one. */
const SEED_COUNT = Number(process.env.SEEDS ?? 5)
/**
 * A failure names its seed. `FIRST_SEED=7 SEEDS=1` repeats only seed 7.
 */
const FIRST_SEED = Number(process.env.FIRST_SEED ?? 1)
const STEP_COUNT = 60

/**
 * Begins with records in the state that earlier versions left, then checks typed values after each
 * step, so that a loss shows up close to its cause.
 */
async function simulate(seed: string, downloadKind: DownloadKind) {
  const simulation = await createSimulation(seed, downloadKind)
  await saveRecordsLikeEarlierVersions(simulation)
  await synchroniseAndCheck(simulation)
  for (let step = 0; step < STEP_COUNT; step++) {
    await takeRandomStep(simulation)
    await checkTypedValues(simulation)
  }
  // Each tablet must be switched to first, because the checks and `closeDatabase` work on the
  // installed platform.
  for (const tablet of simulation.tablets) {
    await switchToTablet(simulation, tablet)
    await synchroniseAndCheck(simulation)
    await checkJournal(tablet)
    await closeDatabase()
  }
}

async function takeRandomStep(simulation: Simulation) {
  const { random, server, tablets } = simulation
  const { happens, int, pick } = random
  // The device's clock may be set back.
  vi.setSystemTime(Date.now() + (happens(0.9) ? int(1, 3600) : -int(1, 86_400)) * 1000)
  if (happens(0.3)) await switchToTablet(simulation, pick(tablets))
  // Read after the possible switch, so that the rows belong to the tablet in use.
  const rows = await readRows(simulation)
  const row = rows.length ? pick(rows) : undefined
  const record = server.records.size ? pick([...server.records.values()]) : undefined
  // Edits and uploads are listed twice to make them more frequent: 2 of 11 entries each. Moves,
  // deletions and office changes are thinned out further by `happens`. A step without a suitable
  // row or record does nothing.
  await pick([
    createRecord,
    async () => row && editRecord(simulation, row),
    async () => row && editRecord(simulation, row),
    async () => row && uploadRecord(simulation, row),
    async () => row && uploadRecord(simulation, row),
    async () => row && happens(0.3) && moveRecord(simulation, row),
    async () => row && happens(0.2) && deleteRecord(simulation, row),
    async () => record && happens(0.2) && changeOnServer(simulation, record),
    restartApplication,
    interruptSynchronisation,
    synchroniseAndCheck,
  ])(simulation)
}

afterEach(async () => {
  // Waiting operations are written while the fake clock and the silenced console are still in
  // place.
  await flushJournal()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// Runs one test per kind. The time limit grows with the seeds: 5 seeds get 50 seconds.
it.each(downloadKinds)(
  'loses no change of $entry.table in random sequences of edits, uploads and synchronisations',
  async (downloadKind) => {
    for (let seed = FIRST_SEED; seed < FIRST_SEED + SEED_COUNT; seed++) {
      vi.spyOn(console, 'warn').mockReturnValue()
      vi.spyOn(console, 'error').mockReturnValue()
      // Only `Date` is faked, so real timers keep running. The clock is set again for each seed,
      // because the steps of the previous one have moved it.
      vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-05-10T08:00:00') })
      setActivePinia(createPinia())
      // The table's name is part of the seed, which gives each kind its own sequence for the same
      // number.
      await simulate(`${downloadKind.entry.table} ${seed}`, downloadKind).catch((error) => {
        // `createSimulation` empties the log, so these last 60 events belong to the failing seed.
        // A single step can log several. The original error remains as the cause.
        throw new Error(`seed ${seed}\n${eventLog.slice(-60).join('\n')}`, { cause: error })
      })
    }
  },
  SEED_COUNT * 10_000,
)
