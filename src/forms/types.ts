/**
 * A form is a table of cards and fields that reads like the paper form. `K` names the keys of its record, so that
 * a mistyped key doesn't compile. A further kind of field is a type here, an input in `fields/` and an entry in
 * `FormField.vue`; what only one form has is a slot.
 */
import type { SettingName, SettingPath } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import type { OptionItem, OptionListName } from '@/dictionary'
import type { Resident } from '@/widgets/residents'
import type { NumberLimits } from './typed-number'

/** The record that a form fills: texts as they were typed, codes, lists. */
export type FormRecord = Record<string, unknown>

export type FormCondition<K extends string = string> =
  | { key: K; is: string | readonly string[] }
  /** The value, one code or several joined by commas, holds this code. */
  | { key: K; has: string }
  /** The choice with this text is made, whatever code the server gave it. */
  | { key: K; chosen: string; of: OptionSource }
  /** A setting by its path: `followPhoto`, `appOptionConfig.medicatedDietHealth.value`. */
  | { setting: SettingPath }
  /** Something that the page knows: `editing`. */
  | { state: string }
  /** What takes several answers and settings to tell. */
  | { tells: (record: FormRecord, settings: SetOptions) => boolean }
  | { not: FormCondition<K> }
  | { all: readonly FormCondition<K>[] }
  | { any: readonly FormCondition<K>[] }

/**
 * What follows from something the doctor did in a field. Loading a record runs no rules. `before` has what stood in the
 * field until then, by key; nothing when the value was measured, or nobody has changed it. A rule inside `withWayBack` is
 * handed the whole former record.
 */
export type FieldHandler = (form: Form, value: unknown, before?: FormRecord) => void

/** The record as it was before a rule replaced something in it, from which values, and what the rule has written. */
export interface UndoEntry {
  from: readonly string[]
  record: FormRecord
  origins: Origins
  written: FormRecord
}

/**
 * What a field holds, and so what becomes of its value when another record begins with it: something `measured`, which
 * is as old as the measurement; an `event` since the last record, which is as old as that; something `passing` that may go
 * on, like a symptom, but is as old as well; something `lasting` about the resident; the `usual` answer, which most
 * residents give; or something that only this record has of its `own`, like its date and its pictures.
 */
export type ValueNature = 'measured' | 'event' | 'passing' | 'lasting' | 'usual' | 'own'

interface FieldBase<K extends string> {
  label: string
  /** That of its card when left out. */
  nature?: ValueNature
  /** Has to be measured or asked at every visit: a copy of an earlier one begins without it. */
  anew?: true
  /** The red mark. What a save demands stands in the form's checks. */
  marked?: boolean | FormCondition<K>
  show?: FormCondition<K>
  enable?: FormCondition<K>
  /** The form's hidden-field setting can hide this field. */
  hideable?: true
  placeholder?: string
  /** Said under the field; nothing while the text is empty. */
  note?: (form: Form) => string
  /** A way on beside the label. */
  link?: { label: string; run: (form: Form) => void; show?: FormCondition<K> }
  /** Takes the whole width on a tablet. */
  wide?: true
  /** Two of them share a line on a phone. */
  short?: true
  on?: { input?: FieldHandler; change?: FieldHandler; blur?: FieldHandler }
}

export interface TextField<K extends string = string> extends FieldBase<K> {
  kind: 'text'
  key: K
  /** Several lines high, for a report. */
  lines?: number
  /** Phones offer the keyboard with digits. */
  digits?: true
}

export interface NumberField<K extends string = string>
  extends FieldBase<K>,
    Pick<NumberLimits, 'grouped' | 'parted'> {
  kind: 'number'
  key: K
  unit?: string
  /** A text that can take the place of the number, with a button of its own: "不适用". */
  instead?: string
}

/** Two values on one line: actual and target, upper and lower. Numbers, unless they are `words`. */
export interface PairField<K extends string = string> extends FieldBase<K> {
  kind: 'pair'
  keys: readonly [K, K]
  placeholders: readonly [string, string]
  units?: readonly [string, string]
  /** Where the two differ, as a weight from the weight that is aimed at. */
  natures?: readonly [ValueNature, ValueNature]
  words?: true
  /** Takes digits alone. */
  whole?: true
  /** Decimals that are kept. */
  decimals?: number
  /** Stands in for anything larger. */
  maximum?: number
}

export interface DateField<K extends string = string> extends FieldBase<K> {
  kind: 'date'
  key: K
  /** The value that it is the day of, and with which it goes over to another record. */
  datedKey?: K
  /** What that value says when nothing was found: this is as true on any other day. */
  noFinding?: string
  /** A button beside the date. */
  action?: { label: string; run: FieldHandler; show?: FormCondition<K> }
}

export type OptionSource = OptionListName | ((form: Form) => readonly OptionItem[])

export interface SelectField<K extends string = string> extends FieldBase<K> {
  kind: 'select'
  key: K
  options: OptionSource
  searchable?: true
  /** Keeps the text of the choice, and shows it while the list doesn't know the code. */
  nameKey?: K
}

/** A text in the doctor's own words beside a choice. */
export interface Remark<K extends string = string> {
  key: K
  /** There is room for it only then, or while it says something. */
  room?: FormCondition<K>
  /** Otherwise it is locked, and there is room for it only while it says something. */
  enable?: FormCondition<K>
  placeholder?: string
}

/** One of a few, as buttons: one tap instead of three. */
export interface SingleChoiceField<K extends string = string> extends FieldBase<K> {
  kind: 'choice'
  key: K
  options: OptionSource
  remark?: Remark<K>
  /** A second tap on the chosen button takes the choice back. */
  clearable?: true
  /** The value can be written as well: the name of the button that opens a box for it. */
  orElse?: string
}

/** Several of a few. The record keeps the codes in one text, joined by commas, unless it has a list for them. */
export interface MultipleChoiceField<K extends string = string> extends FieldBase<K> {
  kind: 'choices'
  key: K
  options: OptionSource
  asList?: true
  remark?: Remark<K>
  /**
   * The option that excludes the others, by its code or by its text: "lock" disables them while it is ticked, "swap"
   * unticks them.
   */
  exclusive?: { how: 'lock' | 'swap' } & ({ code: string } | { text: string })
}

export interface ResidentField<K extends string = string> extends FieldBase<K> {
  kind: 'resident'
  key: K
  by: 'residentName' | 'certNumId'
  /** Only a tap on a suggestion means that resident: somebody else may bear a name that is typed. */
  typedIsNew?: true
  /**
   * Runs when it is certain whom the field means: a resident with an archive, else the text that names nobody. Answers
   * false when the doctor goes elsewhere for that, so that nothing is saved now.
   */
  settle?: (form: Form, found: Resident | string) => unknown
}

/** Something that happened, and when: a disease that is ticked, an operation that has a name. */
export interface EventField<K extends string = string> extends FieldBase<K> {
  kind: 'event'
  /** Holds true or false. A date ticks it, and without the tick there is no date. */
  tick?: K
  /** Its name in the doctor's words. */
  name?: K
  date: K
}

/** A value that follows from others. */
export interface DerivedField<K extends string = string> extends FieldBase<K> {
  kind: 'derived'
  key?: K
  text: (form: Form) => string
}

export interface PhotoField<K extends string = string> extends FieldBase<K> {
  kind: 'photo' | 'signature'
  key: K
}

/** Stands above the fields that follow, in a card that asks about several things. */
export interface HeadingField<K extends string = string> extends FieldBase<K> {
  kind: 'heading'
  key?: never
}

/** Something of the page's own, drawn by the page under this name. */
export interface SlotField<K extends string = string> extends FieldBase<K> {
  kind: 'slot'
  name: string
  /** It says by itself what it is. */
  namesItself?: true
  /** What the slot fills, so that a missing value is found and marked here. */
  key?: K
  /** What it fills besides. */
  parts?: readonly K[]
}

export type Field<K extends string = string> =
  | TextField<K>
  | NumberField<K>
  | PairField<K>
  | DateField<K>
  | SelectField<K>
  | SingleChoiceField<K>
  | MultipleChoiceField<K>
  | ResidentField<K>
  | EventField<K>
  | DerivedField<K>
  | PhotoField<K>
  | HeadingField<K>
  | SlotField<K>

export interface Card<K extends string = string> {
  title: string
  /** What its fields hold that don't say so themselves: something lasting when left out. */
  nature?: ValueNature
  /** The tab that it stands on. Checks cover all tabs. */
  tab?: string
  show?: FormCondition<K>
  fields: readonly Field<K>[]
}

export interface FormDefinition<K extends string = string> {
  /** The setting whose members hide fields of this form. */
  hiddenFields?: SettingName
  cards: readonly Card<K>[]
}

/** Where a value comes from that wasn't typed into this form. */
export interface Origin {
  /** Said beside the value: "10:32 血压计测得", "12月20日". Empty when it makes no difference. */
  text: string
  /** It came along from this earlier day, or from none in particular: what is typed or measured now goes before it. */
  day?: string
  /** What measurements it has taken the place of, the last one first. They may have been the resident's who is open. */
  replaced?: readonly string[]
}

/** By the key of the value. */
export type Origins = Record<string, Origin>

/** Values that may not be meant for this form, so that the doctor decides. */
export interface ReadingSuggestion {
  /** "18:52 血压计测得 132/84" */
  text: string
  take: () => void
}

/**
 * What goes on around the record. The page's engine, the fields and the devices tell each other by it, and conditions can
 * ask for it.
 */
export interface FormState {
  /** Nothing can be changed: the record isn't there yet, or an earlier one is only looked at. */
  locked?: boolean
  /** It was stored before it was opened here, or has been since. */
  editing?: boolean
  saving?: boolean
  /** A save has ended well since the record was opened. */
  saved?: boolean
  /** Of the record, where the form doesn't ask for that. */
  day?: string
  /** Kinds of records that the next save begins for the resident, too. */
  begins?: readonly string[]
  /** Whom the boxes name was chosen, not typed. */
  isChosen?: boolean
  /** Another object each time when it has become certain whom the boxes name. */
  named?: object
  /** The doctor is being asked whose record it is. */
  undecided?: boolean
  /** When the form got another resident: what was measured before may be about the former one. */
  residentSince?: number
  /** What only this form knows. */
  [own: string]: unknown
}

/** One open form: its record, what of it is shown, and what the last check found. */
export interface Form {
  definition: FormDefinition
  record: FormRecord
  state: FormState
  settings(): SetOptions
  /** Key of a field to what is wrong with it. */
  errors: Record<string, string>
  /** Of what wasn't typed, until it is typed or measured anew. */
  origins: Origins
  /** Key of a field to what stands beside it until it is taken over or the value changes. */
  suggestions: Record<string, ReadingSuggestion>
  /** What rules can bring back after a slip, until the record is saved or another one takes its place. */
  undoEntries: Map<FieldHandler, UndoEntry>
  /** The form's own copy of an option list: a later dictionary download must not reach an open form. */
  options(source: OptionSource): readonly OptionItem[]
  isCardShown(card: Card): boolean
  isShown(field: Field): boolean
  isEnabled(field: Field): boolean
  isMarked(field: Field): boolean
  /** For the open record, unless another one is given. */
  holds(condition: FormCondition, record?: FormRecord): boolean
  /** Puts another record in place of the open one. Runs no rules. */
  load(record: FormRecord, origins?: Origins): void
  /** Lays values over the record that come along with a choice or from another record. Runs no rules. */
  fill(values: FormRecord, origins?: Origins): void
  /** Takes what a device has measured. All that follows from typing it follows from this, too. */
  enterValues(values: FormRecord, origin: string): void
  /** Something that the doctor did: sets the value, takes the field's error away, runs its rule. */
  set(field: Field, key: string, value: unknown, event: 'input' | 'change'): void
  blur(field: Field, value: unknown): void
  /** The doctor has typed the number that stands there. */
  isTyped(key: string): boolean
  /** Says at the field what it doesn't take; the empty text takes that back. */
  warn(key: string, warning: string): void
  /** Keys whose fields the doctor can see now, in the order of the form. */
  shownKeys(): string[]
  /** Keys that the hidden-field setting takes out of the checks and the completeness. */
  droppedKeys(): string[]
}

export function keysOf(field: Field): string[] {
  if (field.kind === 'pair') return [...field.keys]
  if (field.kind === 'choice' || field.kind === 'choices')
    return [field.key, ...(field.remark ? [field.remark.key] : [])]
  if (field.kind === 'event') return [field.tick, field.name, field.date].filter((key) => key !== undefined)
  if (field.kind === 'select' && field.nameKey) return [field.key, field.nameKey]
  if (field.kind === 'slot') return [...(field.key ? [field.key] : []), ...(field.parts ?? [])]
  return field.key ? [field.key] : []
}

type FieldPlace = { card: Card; field: Field }

const places = new WeakMap<FormDefinition, Map<string, FieldPlace>>()

/** Where a key stands in the form. Asked for each value of a record, so each table is read once. */
export function findField(table: FormDefinition, key: string): FieldPlace | undefined {
  const known =
    places.get(table) ??
    new Map(
      table.cards
        .flatMap((card) =>
          card.fields.flatMap((field) => keysOf(field).map((name) => [name, { card, field }] as const)),
        )
        // The first field of a key counts.
        .reverse(),
    )
  places.set(table, known)
  return known.get(key)
}
