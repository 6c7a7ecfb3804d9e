/**
 * What the server calls fields that have another name here. When it renames one, a line under `both` is all: the
 * record is translated where it arrives and where it leaves, and everything between knows our name alone.
 */
import { isEmptyFor } from '@/common/emptiness'
import type { RecordKindName } from './kinds'
import type { StoredRecord } from './stored'

const isEmpty = isEmptyFor.required

/** The server's name to ours. */
type Names = Readonly<Record<string, string>>

interface ServerNames {
  both?: Names
  /** Names that come from the server, which takes the field under ours. */
  given?: Names
  /** Names under which it takes fields, which come under ours. */
  taken?: Names
}

const SERVER_NAMES: Partial<Record<RecordKindName, ServerNames>> = {
  general: {
    both: { nextFollowupDate: 'nextFlupDate' },
    given: {
      smoke: 'smokingStatus',
      drink: 'drinkingStatus',
      exerciseFreq: 'exerciseFrequency',
      symptom: 'discomfortSymptoms',
      doctorName: 'flupDoc',
      doctorCode: 'flupDocId',
    },
    taken: { idcard: 'certNumId' },
  },
  copdScreening: {
    given: { idCard: 'certNumId', registerDate: 'followupDate', registerUser: 'registerUserId' },
  },
  copd: {
    taken: {
      visitDate: 'followupDate',
      visitWay: 'followupMeth',
      constriction: 'bloodPressure',
      diastolic: 'bloodPressureTwo',
      weight: 'currentWeight',
      bmi: 'currentBodMasIndx',
      symptoms: 'copdSymptoms',
      psychologyChange: 'psychAdjst',
      obeyDoctor: 'compliBeh',
      medicine: 'medicCompli',
      jtOtherFzy: 'jt_other_fzy',
      wcOtherFzy: 'wc_other_fzy',
      hxminTime: 'hxmin_time',
      visitEvaluate: 'followupClass',
      nextDate: 'nextFlupDate',
    },
  },
  copdActive: {
    both: { visitDate: 'followupDate', nextDate: 'nextFlupDate', visitDoctor: 'flupDocId' },
  },
}

const namesOf = (kind: RecordKindName, way: 'given' | 'taken') => {
  const names = SERVER_NAMES[kind]
  return Object.entries({ ...names?.both, ...names?.[way] })
}

/**
 * A record as the server gave it, under our names. The server's names go: they would bring back what a doctor has
 * emptied since.
 */
export function fromServer(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const names = namesOf(kind, 'given').filter(([server]) => server in record)
  if (!names.length) return record
  const translated = { ...record }
  for (const [server, own] of names) {
    if (isEmpty(record[own]) && !isEmpty(record[server])) translated[own] = record[server]
    delete translated[server]
  }
  return translated
}

/** With its values also under the names by which the server takes them. */
export function forServer(kind: RecordKindName, record: StoredRecord): StoredRecord {
  const names = namesOf(kind, 'taken').filter(([, own]) => record[own] !== undefined)
  return { ...record, ...Object.fromEntries(names.map(([server, own]) => [server, record[own]])) }
}
