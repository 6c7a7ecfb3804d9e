/** A server for the test that plays by chance: it keeps every record as it comes, and its network loses answers. */
import dayjs from 'dayjs'
import { parseDay } from '@/common/dates'
import { isBlank, isRecord, toRecords } from '@/common/values'
import type { HttpReply, HttpRequest } from '@/platform'
import { parseExactJson } from '@/platform/exact-json'
import type { StoredRecord } from '@/records/stored'
import { createServerId, type SeededRandom } from '../../../sample/data/chance'

export interface ServedKind {
  /** The name of the list in which devices send its records. */
  list: string
  /** The same in a page that they fetch; the page itself when left out. */
  page?: string
  /** Under which the server shows a resident's latest record, if it does. */
  latest?: string
  /** How a record is known that comes without the server's identifier. Others are new then. */
  knownBy?: string
}

/** What becomes of an upload. */
export type Network = 'works' | 'drops' | 'loses the answer'

const IDENTITY = ['id', 'certNumId', 'headCertNum', 'houseNum', 'followupDate', 'signaTime']

const copyOf = <Value>(value: Value) => parseExactJson(JSON.stringify(value)) as Value

export function createServer(seed: string, kind: ServedKind, { happens, pick }: SeededRandom) {
  const { list, page, latest, knownBy } = kind
  const records = new Map<string, StoredRecord>()
  let count = 0

  function keep(sent: StoredRecord, known?: StoredRecord): StoredRecord {
    const { itemId, uploadStatus, reason, createDate, familyMembers, ...form } = sent
    // What it has lost comes back as it was.
    const former = [known?.id, itemId, form.id].find((id) => /^\d{19}$/.test(String(id)))
    const id = String(former ?? createServerId(`${seed} ${++count}`))
    const contracts = toRecords(form.contractFormList).map((one) => ({
      ...one,
      no: one.no || `JT${++count}`,
    }))
    const record = {
      ...form,
      id,
      versionNo: Number(known?.versionNo ?? 0) + 1,
      updateTime: dayjs().format('YYYY-MM-DD HH:mm:ss'),
      ...(form.contractFormList ? { contractFormList: contracts } : {}),
      // Contracts come with moments and go with days.
      ...(form.signaTime ? { signaTime: parseDay(form.signaTime) } : {}),
    }
    records.set(id, copyOf(record))
    return record
  }

  const find = (form: StoredRecord): StoredRecord | undefined =>
    records.get(String(form.itemId || form.id)) ??
    [...records.values()].find((one) => knownBy && !isBlank(form[knownBy]) && one[knownBy] === form[knownBy])

  /** What it returns has no pictures, and ID numbers in its own spelling. */
  const shown = ({ photo, ...record }: StoredRecord): StoredRecord =>
    copyOf({ ...record, ...(record.certNumId ? { certNumId: String(record.certNumId).toLowerCase() } : {}) })

  /** An answer says whose record it is, and may leave out all else. */
  const answered = (record: StoredRecord): StoredRecord =>
    Object.fromEntries(
      Object.entries(shown(record)).flatMap(([name, value]) => {
        if (IDENTITY.includes(name) || happens(0.8)) return [[name, value]]
        return pick([[], [[name, null]], [[name, Array.isArray(value) ? [] : '']]])
      }),
    )

  const server = {
    records,
    keep,
    shown: () => [...records.values()].map(shown),
    network: 'works' as Network,
    /** Sees each record of an upload, and the one that it is going to replace. */
    onReceive: (_form: StoredRecord, _known?: StoredRecord): void => {},
    /** Happens between an upload and its answer. */
    meanwhile: async (): Promise<void> => {},

    async reply({ url, body }: HttpRequest): Promise<HttpReply> {
      const respond = (data: unknown): HttpReply => ({ status: 200, data: copyOf({ code: 200, data }) })
      if (url.includes('/app/down/'))
        return respond(page ? { [page]: server.shown(), diabatesFollowUp: [] } : server.shown())
      if (url.includes('suifang')) {
        const [certNumId] = (body as { certNumIds: string[] }).certNumIds
        const own = server
          .shown()
          .filter((one) => String(one.certNumId).toUpperCase() === certNumId?.toUpperCase())
        const [last] = own.sort((one, other) =>
          String(other.followupDate).localeCompare(String(one.followupDate)),
        )
        return respond(last && latest ? [{ code: 200, body: { [latest]: last } }] : [])
      }
      if (!url.includes('/upload/')) return respond('')
      if (server.network === 'drops') throw new Error('request:fail')
      const sent = toRecords(isRecord(body) ? copyOf(body[list]) : [])
      const results = sent.map((form) => {
        const known = find(form)
        server.onReceive(form, known)
        return { code: '0', data: answered(keep(form, known)) }
      })
      await server.meanwhile()
      if (server.network === 'loses the answer') throw new Error('request:fail')
      return respond(results)
    },
  }
  return server
}
