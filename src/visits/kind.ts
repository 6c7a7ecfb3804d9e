import type { SetOptions } from '@/config/types'
import type { SpecialArchiveKey } from '@/database/special-archives'
import type { ValidationFailure, ValidationRules } from '@/forms/checks'
import type { KeyMapping } from '@/forms/map-record'
import type { Form, FormDefinition, FormRecord } from '@/forms/types'
import { getKindNamesWith, type KindNameWith, type RecordKind, recordKinds } from '@/records/kinds'

export type VisitTable = 'followUp' | 'commonFollowUp'

export type VisitKindName = KindNameWith<{ table: VisitTable }>

/** The table and the pages of a kind of visit. */
export interface VisitRecordKind extends RecordKind {
  table: VisitTable
}

/** The kinds of visits, in the order of the menus. */
export const visitKindNames: readonly VisitKindName[] = getKindNamesWith('imports')

export const getVisitRecordKind = (name: VisitKindName): VisitRecordKind => recordKinds[name]

/** Defines a kind of visit for the page that all kinds share. */
export interface VisitKind {
  /** The kind's entry in `recordKinds`, with its table and pages. */
  name: VisitKindName
  blank: FormRecord
  /** Keys that count towards the visit's completeness. Empty if this kind shows none. */
  completeness: readonly string[]
  form: FormDefinition
  /** Further flags that the form's conditions can check. */
  state?: Record<string, unknown>
  rules: (form: Form) => ValidationRules
  /** Shows the doctor what is missing. By default, a toast lists the messages of the validation. */
  showFailures?: (form: Form, failures: readonly ValidationFailure[]) => Promise<void>
  /** The key of the drug list, and the key of the drug's type in its rows. */
  drugs?: { list: string; type: string }
  /** Converts a visit for another disease. Visits can't be converted into kinds without this. */
  convert?: (source: FormRecord, settings: SetOptions) => FormRecord
  /** Updates derived values after a conversion or an import, as if the doctor had typed the values. */
  afterConversion?: (form: Form) => void
  afterSave?: (form: Form) => void
  /**
   * Returns body measurements from a visit of another kind within the last half hour. Used for a resident's first visit.
   */
  readRecentMeasurements?: (certNumId: string) => { record: FormRecord; day: string } | undefined
  /** Returns values about the resident that are already on this device, to fill in a new visit. */
  findResidentValues?: (certNumId: string) => Promise<FormRecord>
  /**
   * Visits outside the regular schedule, possibly several a day. Each starts blank and closes its page after the save.
   * The doctor chooses the next date, and creates the special archive with a button.
   */
  unscheduled?: true
  /** Converts a stored record into the form's record. */
  fromStored?: (record: FormRecord) => FormRecord
  toStored?: (record: FormRecord) => FormRecord
  /**
   * Prepares a visit for the conversion into another kind: omits or translates values that mean something else there. By
   * default, all values are passed on.
   */
  prepareForConversion?: (record: FormRecord) => FormRecord
  /** Stores the doctor's institution in the visit. */
  storesInstitution?: true
  /**
   * Starts a new visit as a copy of the resident's latest one. Without this, only a visit that the doctor selected is
   * copied.
   */
  copiesLatest?: true
  /** Fills in today's date and the doctor when a new visit copies no earlier one. Without this, both stay empty. */
  fillsInDateAndDoctor?: true
  /**
   * Keys of the values that determine the visit class. If additional visits are planned automatically, a new class also
   * changes the next date.
   */
  classedBy?: readonly string[]
  /** The special archive that is created with a resident's first visit. */
  archive?: {
    name: KindNameWith<{ storedAs: SpecialArchiveKey }>
    blank: FormRecord
    /** Returns initial values of a new special archive, such as the diagnosis and the doctor. */
    opening: (diagnosisDate: string, doctor: { name: string; doctorNo: string }) => FormRecord
    /** Values that are copied from the visit into the special archive. */
    fromVisit: readonly KeyMapping[]
  }
  /** Shown if the resident has no other disease to convert the visit for. Kinds without this text can't be converted. */
  noConversionMessage?: string
}
