/** What devices fetch in bulk: reference data whole, records a page at a time. */
import type { Form } from './data'
import { dictionaries } from './data/dictionaries'
import { serviceData } from './data/service-packages'
import { parameters } from './data/settings'
import { users } from './data/staff'
import { systemData } from './data/system-data'
import type { Kind, Records } from './records'

export type Answer = (request: Form, records: Records) => unknown

function pageOf(kind: Kind, { current, size }: Form, records: Records) {
  const all = records.all(kind)
  const perPage = Number(size) || 10
  const start = (Math.max(Number(current) || 1, 1) - 1) * perPage
  return {
    records: all.slice(start, start + perPage).map((entry) => entry.read()),
    total: all.length,
    pages: Math.ceil(all.length / perPage),
    current: Number(current) || 1,
    size: perPage,
  }
}

export const downloads: Record<string, Answer> = {
  'app/down/user/list': () => users,
  'app/down/dictionary-map': () => dictionaries,
  'app/down/sys/data': () => systemData,
  'app/down/params/list': () => parameters,
  'app/down/sys/famContractSerData': () => serviceData,

  'app/down/sys/baseInfoData': (request, records) => pageOf('archive', request, records).records,
  'app/down/sys/famContractFormData': (request, records) => pageOf('family', request, records).records,
  'app/down/sys/followUpData'(request, records) {
    const hypertension = pageOf('hypertension', request, records)
    const diabetes = pageOf('diabetes', request, records)
    return {
      hyptensFollowUp: hypertension.records,
      diabatesFollowUp: diabetes.records,
      pages: Math.max(hypertension.pages, diabetes.pages),
    }
  },
  'app/down/sys/perContractFormData'(request, records) {
    const { records: pcfList, pages, total } = pageOf('contract', request, records)
    return { pcfList, pages, total }
  },
  'app/down/sys/commonFollowUpData': (request, records) => pageOf('general', request, records),
}
