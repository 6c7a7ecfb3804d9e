/** What devices fetch in bulk: reference data whole, records a page at a time. */
import type { Entry } from './data'
import { dictionaries } from './data/dictionaries'
import { serviceData } from './data/service-packages'
import { createParameters } from './data/settings'
import { createVillageFilter, users } from './data/staff'
import { systemData } from './data/system-data'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './refusal'
import type { JsonRecord } from './values'

export type RequestHandler = (request: JsonRecord, records: SampleRecords) => unknown

function countOf(request: JsonRecord, name: string): number {
  const count = Number(request[name])
  if (!Number.isInteger(count) || count < 1) throw new RequestError(400, `参数 ${name} 不正确`)
  return count
}

/** A record without a grid belongs to that of the resident's archive. */
function shownTo({ account }: JsonRecord, records: SampleRecords, kind: SampleRecordKind): Entry[] {
  const isOwn = createVillageFilter(account)
  const gridOf = (entry: Entry) =>
    entry.read().divisionId || records.of('archive', entry.certNumId)[0]?.read().divisionId
  return isOwn ? records.all(kind).filter((entry) => isOwn(gridOf(entry))) : records.all(kind)
}

function pageOf(request: JsonRecord, records: SampleRecords, kind: SampleRecordKind) {
  const entries = shownTo(request, records, kind)
  const current = countOf(request, 'current')
  const size = countOf(request, 'size')
  const start = (current - 1) * size
  return {
    records: entries.slice(start, start + size).map((entry) => entry.read()),
    total: entries.length,
    pages: Math.ceil(entries.length / size),
    current,
    size,
  }
}

export const downloads: Record<string, RequestHandler> = {
  'app/down/user/list': () => users,
  'app/down/dictionary-map': () => dictionaries,
  'app/down/sys/data': () => systemData,
  'app/down/params/list': (_request, { address }) => createParameters(address),
  'app/down/sys/famContractSerData': () => serviceData,

  'app/down/sys/baseInfoData': (request, records) => pageOf(request, records, 'archive').records,
  'app/down/sys/famContractFormData': (request, records) => pageOf(request, records, 'family').records,
  'app/down/sys/followUpData'(request, records) {
    const hypertension = pageOf(request, records, 'hypertension')
    const diabetes = pageOf(request, records, 'diabetes')
    return {
      hyptensFollowUp: hypertension.records,
      diabatesFollowUp: diabetes.records,
      pages: Math.max(hypertension.pages, diabetes.pages),
    }
  },
  /** Doesn't tell how many pages there are. */
  'app/down/sys/perContractFormData': (request, records) => ({
    pcfList: pageOf(request, records, 'contract').records,
  }),
  'app/down/sys/commonFollowUpData': (request, records) => pageOf(request, records, 'general'),
}
