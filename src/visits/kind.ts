import type { SetOptions } from '@/config/types'
import type { SpecialArchiveKey } from '@/database/special-archives'
import type { ValidationFailure, ValidationRules } from '@/forms/checks'
import type { KeyMapping } from '@/forms/map-record'
import type { Form, FormDefinition, FormRecord } from '@/forms/types'
import { type KindWith, kindsWith, type RecordKind, recordKinds } from '@/records/kinds'

export type VisitTable = 'followUp' | 'commonFollowUp'

export type VisitKindName = KindWith<{ table: VisitTable }>

/** Where the visits of a kind are stored, and on which pages they stand. */
export interface VisitRecordKind extends RecordKind {
  table: VisitTable
}

/** In the order in which doctors read them. */
export const visitKindNames: readonly VisitKindName[] = kindsWith('imports')

export const getVisitRecordKind = (name: VisitKindName): VisitRecordKind => recordKinds[name]

/** What sets one kind of visit apart from the others; the page that records it is the same. */
export interface VisitKind {
  /** Its line in the table of all kinds of records, which knows its table and its pages. */
  name: VisitKindName
  blank: FormRecord
  /** What a complete visit has filled in; nothing for kinds of which it isn't asked. */
  completeness: readonly string[]
  form: FormDefinition
  /** What the conditions of the form can ask for besides the record and the settings. */
  state?: Record<string, unknown>
  rules: (form: Form) => ValidationRules
  /** How the doctor is told what is wrong; usually by the messages of the checks. */
  tellFailures?: (form: Form, failures: readonly ValidationFailure[]) => Promise<void>
  /** The key of the list of drugs, and the key in its rows that holds the type of a drug. */
  drugs?: { list: string; type: string }
  /** A visit of another kind in the keys of this one. Without it only the resident is taken over. */
  convert?: (source: FormRecord, settings: SetOptions) => FormRecord
  /** What follows from the values of another visit, as if they had been typed. */
  afterConversion?: (form: Form) => void
  afterSave?: (form: Form) => void
  /** What a visit of another kind has just measured, for a resident without earlier visits of this one. */
  measuredLately?: (certNumId: string) => { record: FormRecord; day: string } | undefined
  /** What the device can say of a resident by itself, once a new visit is about them. */
  knownOf?: (certNumId: string) => Promise<FormRecord>
  /**
   * Made between the regular visits, when there is a reason. There can be several a day. Each begins blank and leads
   * back when it is saved, the doctor chooses the next date, and a special archive is opened on request only.
   */
  unscheduled?: true
  /** Between the record as it is stored and as the form has it, where they differ. */
  fromStored?: (record: FormRecord) => FormRecord
  toStored?: (record: FormRecord) => FormRecord
  /** What it has for a visit of another kind that it is turned into; all when left out. */
  handsOver?: (record: FormRecord) => FormRecord
  /** Notes the institution at which it is recorded. */
  notesUnit?: true
  /** A new visit of a resident begins as a copy of the latest one; otherwise only as one of that which was chosen. */
  copiesLatest?: true
  /** The visit of somebody without earlier ones begins with today and whoever makes it; otherwise the doctor chooses them. */
  beginsNewcomers?: true
  /**
   * The values by which a visit gets its class. Where additional visits are planned by themselves, a new class brings a
   * new next date.
   */
  classedBy?: readonly string[]
  /** The special archive that a resident's first visit opens. */
  archive?: {
    name: KindWith<{ storedAs: SpecialArchiveKey }>
    blank: FormRecord
    /** What a new archive says of the diagnosis and of the doctor who opens it. */
    opening: (diagnosed: string, doctor: { name: string; doctorNo: string }) => FormRecord
    /** What the archive takes from the visit. */
    fromVisit: readonly KeyMapping[]
  }
  /**
   * Said when the resident has no other disease for which a visit could be turned into one. Left out for kinds that
   * can't be turned into another.
   */
  turnsIntoNothing?: string
}
