/**
 * Form definitions list cards and fields in the order of the paper form. `K` is the type of the record's keys, so that a
 * mistyped key doesn't compile.
 *
 * A new kind of field needs a type here, an input in `fields/`, and an entry in `FormField.vue`. A field that only one
 * form has uses the kind "slot".
 */
import type { SettingName, SettingPath } from '@/config/settings'
import type { SetOptions } from '@/config/types'
import type { OptionItem, OptionListName } from '@/dictionary'
import type { Resident } from '@/widgets/residents'
import type { NumberLimits } from './typed-number'

/** The values of a form by key: typed texts, codes and lists. */
export type FormRecord = Record<string, unknown>

export type FormCondition<K extends string = string> =
  | { key: K; is: string | readonly string[] }
  /** Met if the selected codes include this one. */
  | { key: K; has: string }
  /** Met if the option with this text is selected. Its code depends on the server. */
  | { key: K; chosen: string; of: OptionSource }
  /** Met if a setting is on, such as `followPhoto` or `appOptionConfig.medicatedDietHealth.value`. */
  | { setting: SettingPath }
  /** Met if this key of the form's state is set, such as `editing`. */
  | { state: string }
  /** For conditions that depend on several values or settings. */
  | { tells: (record: FormRecord, settings: SetOptions) => boolean }
  | { not: FormCondition<K> }
  | { all: readonly FormCondition<K>[] }
  | { any: readonly FormCondition<K>[] }

/**
 * Runs when the doctor enters a value, but not when a record is loaded. `formerValues` has the field's former values by
 * key. It is undefined if nothing was typed, or a device measured the value. Inside `withUndo`, it is the whole former
 * record.
 */
export type FieldHandler = (form: Form, value: unknown, formerValues?: FormRecord) => void

/**
 * The data to undo a field handler: `record` and `origins` from before it ran, and the values that it has `written`.
 * `from` has the keys on which the handler depends.
 */
export interface UndoEntry {
  from: readonly string[]
  record: FormRecord
  origins: Origins
  written: FormRecord
}

/**
 * Decides whether a value is carried over into the next record, and whether its age is shown there:
 * - `measured`: a measurement
 * - `event`: happened since the last record
 * - `passing`: may be over by now, like a symptom
 * - `lasting`: stays true, like an address
 * - `usual`: the answer that most residents give
 * - `own`: belongs to this record alone, like its date and its photos
 */
export type ValueNature = 'measured' | 'event' | 'passing' | 'lasting' | 'usual' | 'own'

interface FieldBase<K extends string> {
  label: string
  /** Defaults to the nature of the card. */
  nature?: ValueNature
  /** The value isn't copied into the next visit, because it has to be measured or asked again. */
  anew?: true
  /** Shows the red asterisk. The validation rules decide whether a save requires the field. */
  marked?: boolean | FormCondition<K>
  show?: FormCondition<K>
  enable?: FormCondition<K>
  /** The field can be hidden by the setting that the form definition names in `hiddenFields`. */
  hideable?: true
  placeholder?: string
  /** Returns a text to show below the field. An empty text shows nothing. */
  note?: (form: Form) => string
  /** A text button beside the label. */
  link?: { label: string; run: (form: Form) => void; show?: FormCondition<K> }
  /** Takes the full width on a tablet. */
  wide?: true
  /** Takes half the width on a phone. */
  short?: true
  on?: { input?: FieldHandler; change?: FieldHandler; blur?: FieldHandler }
}

export interface TextField<K extends string = string> extends FieldBase<K> {
  kind: 'text'
  key: K
  /** Allows line breaks, and shows this many lines. */
  lines?: number
  /** Opens the numeric keyboard on phones. */
  digits?: true
}

export interface NumberField<K extends string = string>
  extends FieldBase<K>,
    Pick<NumberLimits, 'grouped' | 'parted'> {
  kind: 'number'
  key: K
  unit?: string
  /** The label of a button that enters this text instead of a number, such as "不适用". */
  instead?: string
}

/** Two values in one line, such as systolic and diastolic pressure. They are numbers, unless `words` is set. */
export interface PairField<K extends string = string> extends FieldBase<K> {
  kind: 'pair'
  keys: readonly [K, K]
  placeholders: readonly [string, string]
  units?: readonly [string, string]
  /** Set if the two values have different natures, such as a weight and its target. */
  natures?: readonly [ValueNature, ValueNature]
  words?: true
  /** Allows only digits. */
  whole?: true
  /** The maximum number of decimals. */
  decimals?: number
  /** Replaces larger numbers. */
  maximum?: number
}

export interface DateField<K extends string = string> extends FieldBase<K> {
  kind: 'date'
  key: K
  /** The key of the value that belongs to this date. Both are carried over together. */
  datedKey?: K
  /** The value that means "nothing found", such as "无". Its date isn't carried over. */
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
  /**
   * The key under which the record stores the text of the selected option. This text is shown if the list lacks the
   * code.
   */
  nameKey?: K
}

/** A free text beside a choice. */
export interface Remark<K extends string = string> {
  key: K
  /** Shows an empty remark only if this condition is met. */
  room?: FormCondition<K>
  /** Allows editing. Otherwise the remark is disabled, and hidden if it is empty. */
  enable?: FormCondition<K>
  placeholder?: string
}

/** One of a few options, as buttons: they need one tap, a select box needs three. */
export interface SingleChoiceField<K extends string = string> extends FieldBase<K> {
  kind: 'choice'
  key: K
  options: OptionSource
  remark?: Remark<K>
  /** A second tap on the selected button clears the choice. */
  clearable?: true
  /** The label of a further button, which opens an input for a value that isn't in the list. */
  orElse?: string
}

/** Several options. The record stores their codes as a comma-separated text, or as a list if `asList` is set. */
export interface MultipleChoiceField<K extends string = string> extends FieldBase<K> {
  kind: 'choices'
  key: K
  options: OptionSource
  asList?: true
  remark?: Remark<K>
  /**
   * The option that excludes all others, by its code or text. Selecting it deselects the others. "lock" also disables
   * them, while "swap" lets the doctor select them instead.
   */
  exclusive?: { how: 'lock' | 'swap' } & ({ code: string } | { text: string })
}

export interface ResidentField<K extends string = string> extends FieldBase<K> {
  kind: 'resident'
  key: K
  by: 'residentName' | 'certNumId'
  /**
   * A typed name selects no archive, because another resident may have the same name. The doctor has to tap a
   * suggestion.
   */
  typedIsNew?: true
  /**
   * Runs when a resident has been entered. Receives the archive, or the typed text if there is none. Returns false to
   * cancel a save, such as when the doctor goes to another page.
   */
  settle?: (form: Form, found: Resident | string) => unknown
}

/** Something that happened on a day, such as a diagnosis or an operation. */
export interface EventField<K extends string = string> extends FieldBase<K> {
  kind: 'event'
  /** The key of the checkbox, which holds true or false. Entering a date ticks it, and unticking it clears the date. */
  tick?: K
  /** The key of the event's name, which the doctor types. */
  name?: K
  date: K
}

/** Shows a text that is calculated from other values. */
export interface DerivedField<K extends string = string> extends FieldBase<K> {
  kind: 'derived'
  key?: K
  text: (form: Form) => string
}

export interface PictureField<K extends string = string> extends FieldBase<K> {
  kind: 'photo' | 'signature'
  key: K
}

/** A heading between the fields of a card. */
export interface HeadingField<K extends string = string> extends FieldBase<K> {
  kind: 'heading'
  key?: never
}

/** A field that the page draws itself, in the slot with this `name`. */
export interface SlotField<K extends string = string> extends FieldBase<K> {
  kind: 'slot'
  name: string
  /** The slot shows the field's label itself. */
  namesItself?: true
  /** The key of the value that the slot fills. Its validation errors are shown at the slot. */
  key?: K
  /** Further keys that the slot fills. */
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
  | PictureField<K>
  | HeadingField<K>
  | SlotField<K>

export interface Card<K extends string = string> {
  title: string
  /** The nature of its fields, unless they have their own. Defaults to `lasting`. */
  nature?: ValueNature
  /** The tab that shows the card. Validation covers all tabs. */
  tab?: string
  show?: FormCondition<K>
  fields: readonly Field<K>[]
}

export interface FormDefinition<K extends string = string> {
  /** The setting that hides fields of this form: an object with `true` for each hidden key. */
  hiddenFields?: SettingName
  cards: readonly Card<K>[]
}

/** The source of a value that wasn't typed into this form. */
export interface Origin {
  /** Shown beside the value, such as "10:32 血压计测得" or "12月20日". Empty if the source doesn't matter. */
  text: string
  /**
   * The day of the record from which the value was copied, or an empty text if it is from an archive or a template.
   * Undefined for readings.
   */
  day?: string
  /**
   * The readings that this one has replaced, latest first. They are shown because this one may be another resident's.
   */
  replaced?: readonly string[]
}

/** The origins of a record's values, by key. */
export type Origins = Record<string, Origin>

/** A reading that may belong to another resident. The doctor decides whether to use it. */
export interface ReadingSuggestion {
  /** Such as "18:52 血压计测得 132/84". */
  text: string
  take: () => void
}

/**
 * The state of a form besides its record. The page, the fields and the device readings share it, and conditions can
 * refer to it.
 */
export interface FormState {
  /** The form is read-only, because the record is still loading or an earlier one is shown. */
  locked?: boolean
  /** The record is stored. False for a new record until its first save. */
  editing?: boolean
  saving?: boolean
  /** The doctor has saved the record since opening it. */
  saved?: boolean
  /** The day of the record, if the form has no field for it. */
  day?: string
  /** Further records that the next save creates for the resident, by their kinds. */
  begins?: readonly string[]
  /** The resident was selected, not just typed. */
  isChosen?: boolean
  /** Set to a new object whenever the doctor has entered a resident, so that the page checks whose record it is. */
  named?: object
  /** The doctor is being asked whose record it is. */
  undecided?: boolean
  /** The time when the form got another resident, in ms. Earlier readings may belong to the former one. */
  residentSince?: number
  /** Further state that only one form has. */
  [key: string]: unknown
}

/** An open form: its record, its state, and the errors of the last validation. */
export interface Form {
  definition: FormDefinition
  record: FormRecord
  state: FormState
  settings(): SetOptions
  /** Error messages by the key of the field. */
  errors: Record<string, string>
  /** The origins of values that weren't typed into this form. */
  origins: Origins
  /** Readings that the doctor has to confirm, by the key of the field that shows them. */
  suggestions: Record<string, ReadingSuggestion>
  /**
   * The values that field handlers have overwritten. Correcting a typo restores them. Cleared when a record is saved or
   * loaded.
   */
  undoEntries: Map<FieldHandler, UndoEntry>
  /** Returns the form's own copy of an option list, which a later download of the dictionary doesn't change. */
  options(source: OptionSource): readonly OptionItem[]
  isCardShown(card: Card): boolean
  isShown(field: Field): boolean
  isEnabled(field: Field): boolean
  isMarked(field: Field): boolean
  /** Returns whether a condition is met, by default by the open record. */
  holds(condition: FormCondition, record?: FormRecord): boolean
  /** Replaces the record without running field handlers. */
  load(record: FormRecord, origins?: Origins): void
  /** Sets several values, such as those of a selected resident, without running field handlers. */
  fill(values: FormRecord, origins?: Origins): void
  /** Fills in readings and runs the field handlers, as if the doctor had typed them. */
  enterValues(values: FormRecord, origin: string): void
  /** Handles the doctor's input: sets the value, removes the field's error and runs the field handler. */
  set(field: Field, key: string, value: unknown, event: 'input' | 'change'): void
  blur(field: Field, value: unknown): void
  /** Returns whether the field still shows the number that the doctor has typed. */
  isTyped(key: string): boolean
  /** Shows a warning at the field. An empty text removes it. */
  warn(key: string, warning: string): void
  /** Returns the keys of all visible fields, in the order of the form. */
  shownKeys(): string[]
  /** Returns the keys that a setting excludes from validation and from the completeness. */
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

type FieldWithCard = { card: Card; field: Field }

const fieldMapsByDefinition = new WeakMap<FormDefinition, Map<string, FieldWithCard>>()

/** Finds the card and the field of a key. Runs for each value of a record, so the result is cached. */
export function findField(definition: FormDefinition, key: string): FieldWithCard | undefined {
  const fieldsByKey =
    fieldMapsByDefinition.get(definition) ??
    new Map(
      definition.cards
        .flatMap((card) =>
          card.fields.flatMap((field) =>
            keysOf(field).map((fieldKey) => [fieldKey, { card, field }] as const),
          ),
        )
        // If several fields have the same key, the first one counts.
        .reverse(),
    )
  fieldMapsByDefinition.set(definition, fieldsByKey)
  return fieldsByKey.get(key)
}
