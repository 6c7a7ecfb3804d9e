/** Downloads: reference data in one piece, and records in pages. */
import type { SampleEntry } from './data'
import { dictionaries } from './data/dictionaries'
import { contractPageOptions } from './data/service-packages'
import { createParameters } from './data/settings'
import { createGridFilter, users } from './data/staff'
import { systemData } from './data/system-data'
import type { SampleRecordKind, SampleRecords } from './records'
import { RequestError } from './request-error'
import type { JsonRecord } from './values'

export type RequestHandler = (request: JsonRecord, records: SampleRecords) => unknown

function readPositiveInteger(request: JsonRecord, name: string): number {
  const value = Number(request[name])
  if (!Number.isInteger(value) || value < 1) throw new RequestError(400, `参数 ${name} 不正确`)
  return value
}

/** Returns the records that the account may see. If a record has no grid, that of the resident's archive counts. */
function findVisibleEntries(
  { account }: JsonRecord,
  records: SampleRecords,
  kind: SampleRecordKind,
): SampleEntry[] {
  const isVisibleGrid = createGridFilter(account)
  const getGrid = (entry: SampleEntry) =>
    entry.read().divisionId || records.of('archive', entry.certNumId)[0]?.read().divisionId
  return isVisibleGrid
    ? records.all(kind).filter((entry) => isVisibleGrid(getGrid(entry)))
    : records.all(kind)
}

function createPage(request: JsonRecord, records: SampleRecords, kind: SampleRecordKind) {
  const entries = findVisibleEntries(request, records, kind)
  const current = readPositiveInteger(request, 'current')
  const size = readPositiveInteger(request, 'size')
  const start = (current - 1) * size
  return {
    records: entries.slice(start, start + size).map((entry) => entry.read()),
    total: entries.length,
    pages: Math.ceil(entries.length / size),
    current,
    size,
  }
}

export const downloadHandlers: Record<string, RequestHandler> = {
  'app/down/user/list': () => users,
  'app/down/dictionary-map': () => dictionaries,
  'app/down/sys/data': () => systemData,
  'app/down/params/list': (_request, { address }) => createParameters(address),
  'app/down/sys/famContractSerData': () => contractPageOptions,

  'app/down/sys/baseInfoData': (request, records) => createPage(request, records, 'archive').records,
  'app/down/sys/famContractFormData': (request, records) => createPage(request, records, 'family').records,
  'app/down/sys/followUpData'(request, records) {
    const hypertension = createPage(request, records, 'hypertension')
    const diabetes = createPage(request, records, 'diabetes')
    return {
      hyptensFollowUp: hypertension.records,
      diabatesFollowUp: diabetes.records,
      pages: Math.max(hypertension.pages, diabetes.pages),
    }
  },
  /** This reply doesn't contain the number of pages. */
  'app/down/sys/perContractFormData': (request, records) => ({
    pcfList: createPage(request, records, 'contract').records,
  }),
  'app/down/sys/commonFollowUpData': (request, records) => createPage(request, records, 'general'),
}
