/** A simulated server, and two doctors with a tablet each. */
import { invalidateBigDataCache, setCachedConfig } from '@/config/cache'
import { sqlModel } from '@/database/connection'
import { journal } from '@/database/journal'
import { prepareDatabase } from '@/database/ready'
import { notDeletedCondition } from '@/database/soft-delete'
import { fileLogger } from '@/logging/file-logger'
import { installPlatform, platform } from '@/platform'
import { installTestPlatform } from '@/platform/testing'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import type { DownloadKind } from '@/sync/download/kinds'
import { createRandom } from '../../../sample/data/random'
import { SIMULATED_KINDS } from './kinds'
import { createSimulatedServer } from './server'

/** A value that a doctor has entered, until the server has confirmed it. */
export interface TypedValue {
  /** For an item of a list: true if the doctor has added it, false if removed. */
  value: unknown
  formerValue?: unknown
  /** For an item of a list: the key of that list. */
  listKey?: string
  /** The server has received the value, so a colleague may have changed it since. */
  hasArrived?: boolean
}

/** Without this, waiting operations would appear in the next tablet's journal. */
export async function flushJournal() {
  journal.drainPending()
  await fileLogger.flushAllAndWait()
}

/** Creates a tablet with its own database, and installs its platform. */
async function createTablet(name: string, reply: Parameters<typeof installTestPlatform>[0]) {
  await flushJournal()
  installTestPlatform(reply)
  invalidateBigDataCache()
  setCachedConfig('sysWebUrl', 'http://server')
  setCachedConfig('loginInfo', { account: name, passwordMd5: 'x' })
  await prepareDatabase()
  return {
    name,
    services: { ...platform },
    /** What the doctor has entered, by row ID, then by the key of the value or the name of the list's item. */
    typedValues: new Map<number, Map<string, TypedValue>>(),
    /** The server's records as this tablet last received or sent them, by identifier. */
    seenRecords: new Map<string, StoredRecord>(),
    hasDeletedRecords: false,
  }
}

export type Tablet = Awaited<ReturnType<typeof createTablet>>

export async function createSimulation(seed: string, downloadKind: DownloadKind) {
  eventLog.length = 0
  const { table } = downloadKind.entry
  const kind = SIMULATED_KINDS[table]!
  const isHousehold = kind.name === 'household'
  const random = createRandom(seed)
  const server = createSimulatedServer(seed, kind, random)
  const tablets: Tablet[] = [await createTablet('A', server.reply), await createTablet('B', server.reply)]
  const simulation = {
    downloadKind,
    table,
    kind,
    isHousehold,
    /** The keys of the lists that doctors edit. */
    listKeys: isHousehold ? [kind.itemsKey, 'familyMemberList'] : [kind.itemsKey],
    random,
    server,
    tablets,
    /** The tablet in use. */
    tablet: tablets[0]!,
    lastUniqueNumber: 0,
    /** Each record has an `originId`, which all its copies share, whatever their identifiers. */
    originIdsDeletedByOffice: new Set<unknown>(),
    /** Records whose resident or day a colleague has changed. */
    originIdsMovedByColleague: new Set<unknown>(),
  }
  await switchToTablet(simulation, simulation.tablet)
  return simulation
}

export type Simulation = Awaited<ReturnType<typeof createSimulation>>

export async function switchToTablet(simulation: Simulation, tablet: Tablet): Promise<void> {
  await flushJournal()
  installPlatform(tablet.services)
  invalidateBigDataCache()
  simulation.tablet = tablet
}

/** Printed if a simulation fails. */
export const eventLog: string[] = []

export function logEvent({ tablet }: Simulation, event: string, details?: unknown): void {
  const text = details === undefined ? '' : JSON.stringify(details)
  eventLog.push(`${tablet.name} ${event} ${text}`.slice(0, 2000))
}

export interface Row {
  id: number
  itemId: string | number | null
  uploadStatus: string
  serverData: string | null
  data: string
}

export const readRows = ({ table }: Simulation) =>
  sqlModel<Row>(`SELECT * FROM ${table} WHERE ${notDeletedCondition()} ORDER BY id`)

export const findRow = async (simulation: Simulation, id: number) =>
  (await readRows(simulation)).find((row) => row.id === id)

export const getForm = ({ data }: Row): StoredRecord => parseRecord(data) ?? {}
