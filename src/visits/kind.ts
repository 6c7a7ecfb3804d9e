import type { SetOptions } from '@/config/records'
import type { Rules } from '@/forms/checks'
import type { MapRow } from '@/forms/map-record'
import type { Form, FormRecord, FormTable } from '@/forms/types'
import type { SpecialArchiveKey } from '@/records/special-archives'
import type { HistoryModuleKey } from './history-import/modules'

/** What sets one kind of visit apart from the others; the page that records it is the same. */
export interface VisitKind {
  /** What its page is called. */
  name: string
  page: string
  /** The value of the column `type` in `followUp`. */
  type: number
  form: FormTable
  blank: FormRecord
  rules: (form: Form) => Rules
  /** What a complete visit has filled in. */
  completeness: readonly string[]
  /** Measured anew at every visit, so a copy doesn't take it over. */
  measured: readonly string[]
  /** The key of the list of drugs, and the key in its rows that holds the type of a drug. */
  medication: string
  medicineType: string
  /** Tells which values of earlier visits it can take over. */
  historyModule: HistoryModuleKey
  /** The key of the resident's signature. */
  signature: string
  /** A visit of another kind in the keys of this one. */
  convert: (source: FormRecord, settings: SetOptions) => FormRecord
  /** What follows from the values that a conversion brought. */
  afterConversion?: (form: Form) => void
  afterSave?: (record: FormRecord) => void
  /** What a visit of another kind has just measured, for a resident without earlier visits of this one. */
  measuredLately?: (certNumId: string) => FormRecord
  /** The archive that a resident's first visit opens. */
  archive: {
    key: SpecialArchiveKey
    /** The disease in the history of the resident's archive. */
    diseaseCode: string
    blank: FormRecord
    /** What a new archive says of the diagnosis and of the doctor who opens it. */
    opening: (diagnosed: string, doctor: { name: string; doctorNo: string }) => FormRecord
    /** What the archive takes from the visit. */
    fromVisit: readonly MapRow[]
  }
  /** Kinds that a visit can be turned into, for residents who have the disease. */
  turnsInto: readonly { diseaseCode: string; name: string; page: string }[]
  /** Said when the resident has none of these diseases. */
  turnsIntoNothing: string
}
