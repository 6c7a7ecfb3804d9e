/** What a follow-up in a list, or an archive there, hands over to a record of another kind that is opened from it. */
import { dayOf, readDay, today } from '@/common/dates'
import { text } from '@/common/values'
import { carryOver } from '@/forms/natures'
import type { FormTable } from '@/forms/types'
import type { OpenedRecord } from '@/forms/use-open-record'
import { navigationState } from '@/navigation/shared-state'
import { recordKinds } from '@/records/kinds'
import { readRecord } from '@/records/stored'
import type { Places } from './history-import/place'
import { transferAll } from './history-import/transfer'
import { importSource } from './import-sources'

/** Those of other kinds give the resident alone. */
const SOURCES = ['hypertension', 'diabetes'] as const

/** `places` says where the record keeps what it takes over. */
export async function handedOver(table: FormTable, places: Places): Promise<OpenedRecord> {
  const { type, data: row = {} } = navigationState.navData ?? {}
  const visit = (type === 'suifang' && readRecord(row.data)) || {}
  const source = SOURCES.find((name) => type === 'suifang' && recordKinds[name].type === Number(row.type))
  const values = source && transferAll(visit, await importSource(source), places)
  const day = readDay(visit.followupDate) || dayOf(row.followupDate)
  const { record, origins } = carryOver(table, values ?? {}, day, today())
  const person = {
    residentName: text(visit.residentName || row.residentName),
    certNumId: text(visit.certNumId || row.certNumId),
  }
  return { record: { ...record, ...person }, origins, isCopied: Object.keys(record).length > 0 }
}
