/** A server for the randomized test. Its network can fail before or after an upload has arrived. */
import dayjs from 'dayjs'
import { parseDay } from '@/common/dates'
import { isBlank, isRecord, toRecords } from '@/common/values'
import type { HttpReply, HttpRequest } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import type { StoredRecord } from '@/records/stored-record'
import { createServerId, type SeededRandom } from '../../../sample/data/random'

/** How the server receives and returns records of one kind. */
export interface ServerRecordFormat {
  /** The request's key for the list of records. */
  list: string
  /** The key of the list in a downloaded page. If left out, the page itself is the list. */
  page?: string
  /** The key under which the server returns a resident's latest record, if it does. */
  latest?: string
  /** The key by which the server recognises a record without an identifier. If left out, such a record is new. */
  knownBy?: string
}

export type NetworkState = 'works' | 'drops' | 'loses the answer'

const IDENTITY_KEYS = ['id', 'certNumId', 'headCertNum', 'houseNum', 'followupDate', 'signaTime']

const cloneJson = <Value>(value: Value) => parseExactJson(JSON.stringify(value)) as Value

export function createSimulatedServer(
  seed: string,
  kind: ServerRecordFormat,
  { happens, pick }: SeededRandom,
) {
  const { list: listKey, page: pageListKey, latest: latestRecordKey, knownBy: identifyingKey } = kind
  const records = new Map<string, StoredRecord>()
  let lastUniqueNumber = 0

  function storeRecord(sentRecord: StoredRecord, replacedRecord?: StoredRecord): StoredRecord {
    const { itemId, uploadStatus, reason, createDate, familyMembers, ...form } = sentRecord
    // A record that the server has lost gets its former identifier again.
    const formerId = [replacedRecord?.id, itemId, form.id].find((id) => /^\d{19}$/.test(String(id)))
    const id = String(formerId ?? createServerId(`${seed} ${++lastUniqueNumber}`))
    const contracts = toRecords(form.contractFormList).map((one) => ({
      ...one,
      no: one.no || `JT${++lastUniqueNumber}`,
    }))
    const record = {
      ...form,
      id,
      versionNo: Number(replacedRecord?.versionNo ?? 0) + 1,
      updateTime: dayjs().format('YYYY-MM-DD HH:mm:ss'),
      ...(form.contractFormList ? { contractFormList: contracts } : {}),
      // Contracts are sent with a time and returned with a day.
      ...(form.signaTime ? { signaTime: parseDay(form.signaTime) } : {}),
    }
    records.set(id, cloneJson(record))
    return record
  }

  const findRecord = (form: StoredRecord): StoredRecord | undefined =>
    records.get(String(form.itemId || form.id)) ??
    [...records.values()].find(
      (one) =>
        identifyingKey && !isBlank(form[identifyingKey]) && one[identifyingKey] === form[identifyingKey],
    )

  /** The server returns no photos, and ID numbers in lower case. */
  const toReturnedRecord = ({ photo, ...record }: StoredRecord): StoredRecord =>
    cloneJson({
      ...record,
      ...(record.certNumId ? { certNumId: String(record.certNumId).toLowerCase() } : {}),
    })

  /** A result always identifies its record. All other values may be missing or empty. */
  const toResultRecord = (record: StoredRecord): StoredRecord =>
    Object.fromEntries(
      Object.entries(toReturnedRecord(record)).flatMap(([name, value]) => {
        if (IDENTITY_KEYS.includes(name) || happens(0.8)) return [[name, value]]
        return pick([[], [[name, null]], [[name, Array.isArray(value) ? [] : '']]])
      }),
    )

  const server = {
    records,
    storeRecord,
    getVisibleRecords: () => [...records.values()].map(toReturnedRecord),
    network: 'works' as NetworkState,
    /** Called with each uploaded record and the one that it replaces. */
    onReceive: (_form: StoredRecord, _replacedRecord?: StoredRecord): void => {},
    /** Runs between an upload and its reply. */
    beforeReply: async (): Promise<void> => {},

    async reply({ url, body }: HttpRequest): Promise<HttpReply> {
      const respond = (data: unknown): HttpReply => ({ status: 200, data: cloneJson({ code: 200, data }) })
      if (url.includes('/app/down/'))
        return respond(
          pageListKey
            ? { [pageListKey]: server.getVisibleRecords(), diabatesFollowUp: [] }
            : server.getVisibleRecords(),
        )
      if (url.includes('suifang')) {
        const [certNumId] = (body as { certNumIds: string[] }).certNumIds
        const recordsOfResident = server
          .getVisibleRecords()
          .filter((one) => String(one.certNumId).toUpperCase() === certNumId?.toUpperCase())
        const [latestRecord] = recordsOfResident.sort((one, other) =>
          String(other.followupDate).localeCompare(String(one.followupDate)),
        )
        return respond(
          latestRecord && latestRecordKey ? [{ code: 200, body: { [latestRecordKey]: latestRecord } }] : [],
        )
      }
      if (!url.includes('/upload/')) return respond('')
      if (server.network === 'drops') throw new Error('request:fail')
      const sentRecords = toRecords(isRecord(body) ? cloneJson(body[listKey]) : [])
      const results = sentRecords.map((form) => {
        const replacedRecord = findRecord(form)
        server.onReceive(form, replacedRecord)
        return { code: '0', data: toResultRecord(storeRecord(form, replacedRecord)) }
      })
      await server.beforeReply()
      if (server.network === 'loses the answer') throw new Error('request:fail')
      return respond(results)
    },
  }
  return server
}
