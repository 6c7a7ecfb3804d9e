/**
 * Records keep the server's names for their fields. Where a form knows a field by another name, or the server renames
 * one, it has a line here: downloads, the pages and uploads all translate by this table.
 */
import { isEmptyFor } from '@/common/emptiness'
import { isBlank } from '@/common/values'
import type { RecordKindName } from './kinds'
import type { StoredRecord } from './stored'

const isEmpty = isEmptyFor.required

type Names = readonly (readonly [server: string, own: string])[]

/** Some names the server only gives, others it only takes. */
const SERVER_NAMES: Partial<Record<RecordKindName, { given?: Names; taken?: Names }>> = {
  general: {
    given: [
      ['smoke', 'smokingStatus'],
      ['drink', 'drinkingStatus'],
      ['exerciseFreq', 'exerciseFrequency'],
      ['symptom', 'discomfortSymptoms'],
      ['doctorName', 'flupDoc'],
      ['doctorCode', 'flupDocId'],
      ['nextFollowupDate', 'nextFlupDate'],
    ],
    taken: [
      ['idcard', 'certNumId'],
      ['nextFollowupDate', 'nextFlupDate'],
    ],
  },
  copd: {
    taken: [
      ['visitDate', 'followupDate'],
      ['visitWay', 'followupMeth'],
      ['constriction', 'bloodPressure'],
      ['diastolic', 'bloodPressureTwo'],
      ['weight', 'currentWeight'],
      ['bmi', 'currentBodMasIndx'],
      ['symptoms', 'copdSymptoms'],
      ['psychologyChange', 'psychAdjst'],
      ['obeyDoctor', 'compliBeh'],
      ['medicine', 'medicCompli'],
      ['jtOtherFzy', 'jt_other_fzy'],
      ['wcOtherFzy', 'wc_other_fzy'],
      ['hxminTime', 'hxmin_time'],
      ['visitEvaluate', 'followupClass'],
      ['nextDate', 'nextFlupDate'],
    ],
  },
  copdActive: {
    given: [
      ['visitDate', 'followupDate'],
      ['nextDate', 'nextFlupDate'],
      ['visitDoctor', 'flupDocId'],
    ],
  },
}

const namesOf = (kind: RecordKindName) => SERVER_NAMES[kind] ?? {}

/** The server's values under the names that the pages use, where these hold nothing yet. */
export function fromServer(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const { given = [] } = namesOf(kind)
  const missing = given.filter(([server, own]) => isEmpty(record[own]) && !isEmpty(record[server]))
  return { ...record, ...Object.fromEntries(missing.map(([server, own]) => [own, record[server]])) }
}

/** With its values also under the names that the server takes. */
export function forServer(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const { taken = [] } = namesOf(kind)
  const known = taken.filter(([server, own]) => !isBlank(record[own]) || !(server in record))
  return { ...record, ...Object.fromEntries(known.map(([server, own]) => [server, record[own]])) }
}

/** Without what a record only repeats under the server's names. */
export function withoutServerNames(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const { given = [] } = namesOf(kind)
  return Object.fromEntries(
    Object.entries(record).filter(([key]) => !given.some(([server]) => server === key)),
  )
}
