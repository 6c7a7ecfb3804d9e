/** What devices fetch in bulk: reference data whole, records a page at a time. */
import type { Entry } from './data'
import { dictionaries } from './data/dictionaries'
import { serviceData } from './data/service-packages'
import { parametersFor } from './data/settings'
import { users } from './data/staff'
import { systemData } from './data/system-data'
import type { Records } from './records'
import { Refusal } from './refusal'
import type { Form } from './values'

export type Answer = (request: Form, records: Records) => unknown

function countOf(request: Form, name: string): number {
  const count = Number(request[name])
  if (!Number.isInteger(count) || count < 1) throw new Refusal(400, `参数 ${name} 不正确`)
  return count
}

function pageOf(request: Form, entries: Entry[]) {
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

export const downloads: Record<string, Answer> = {
  'app/down/user/list': () => users,
  'app/down/dictionary-map': () => dictionaries,
  'app/down/sys/data': () => systemData,
  'app/down/params/list': (_request, { address }) => parametersFor(address),
  'app/down/sys/famContractSerData': () => serviceData,

  'app/down/sys/baseInfoData': (request, records) => pageOf(request, records.all('archive')).records,
  'app/down/sys/famContractFormData': (request, records) => pageOf(request, records.all('family')).records,
  'app/down/sys/followUpData'(request, records) {
    const hypertension = pageOf(request, records.all('hypertension'))
    const diabetes = pageOf(request, records.all('diabetes'))
    return {
      hyptensFollowUp: hypertension.records,
      diabatesFollowUp: diabetes.records,
      pages: Math.max(hypertension.pages, diabetes.pages),
    }
  },
  /** Doesn't tell how many pages there are. */
  'app/down/sys/perContractFormData': (request, records) => ({
    pcfList: pageOf(request, records.all('contract')).records,
  }),
  'app/down/sys/commonFollowUpData': (request, records) => pageOf(request, records.all('general')),
}
