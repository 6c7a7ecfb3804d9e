/** The record that stands in a page's form: as it was read, as the page showed it then, and whose it is. */
import { computed, nextTick, ref, shallowRef } from 'vue'
import { today } from '@/common/dates'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isRecord, toText } from '@/common/values'
import { isTopPage, usePage } from '@/navigation/page'
import { findPage } from '@/navigation/registry'
import { $goBack } from '@/navigation/shortcuts'
import { type PageQuery, platform } from '@/platform'
import { RecordDeletedError, UserFacingError } from '@/records/refusal'
import { isEdited, mergeEdit, mergeLists, type RecordEdit, type RecordId } from '@/records/store-record'
import { getChanges } from '@/records/versions'
import type { InterruptedForm } from './interrupted'
import type { CarriedOverValues } from './natures'
import type { Form, FormRecord, Origins } from './types'
import {
  getResidentIdentity,
  notifyRecordFound,
  type ResidentChange,
  type ResidentIdentity,
  useResidentChange,
} from './use-resident-change'

export interface OpenedRecord {
  record: FormRecord
  origins?: Origins
  /** What a save changes; none yet for a new record. */
  id?: RecordId
  /** As the row holds it, where the record has more already. */
  read?: FormRecord
  /** What the doctor had begun to write over it. */
  begun?: CarriedOverValues
  /** Values of another record lie over it. A save stores them, though nobody has typed anything. */
  isConverted?: true
  /** It begins with values of the resident's earlier records. */
  isCopied?: boolean
  /** The resident who was named had it already. */
  isFound?: true
  /** On which it was begun, where the form doesn't ask for that. */
  day?: string
  /** What the doctor has asked for beside it. */
  begins?: readonly string[]
}

/** What a page has open, from the moment when the doctor can change it. */
export interface Baseline extends Omit<RecordEdit, 'now'> {
  origins: Origins
}

export interface OpeningOptions<Opened extends OpenedRecord> {
  form: Form
  /** What doctors call the record. */
  name: string
  /** Hold the resident's name and ID number. */
  nameKey?: string
  numberKey?: string
  /** Reads what the page begins with. What it refuses, it says with a `Refusal`. */
  open: (query: PageQuery) => Promise<Opened>
  /** What follows from the loaded values. It belongs to the record as it was opened, and is no change of the doctor's. */
  onLoaded?: (opened: Opened) => unknown
  /** The doctor sees the record. */
  onReady?: () => unknown
  /** There is nothing that the page could show: it closes, unless it knows a better way. */
  onOpenFailed?: () => void
  /** The page that covered this one is gone, and what it has changed beneath this one was read. */
  onShownAgain?: () => unknown
  /** For records whose values are the resident's: what one begins with when the doctor names somebody else. */
  openFor?: (person: ResidentIdentity) => Promise<Opened> | Opened
  residentChange?: Pick<
    ResidentChange,
    'residentKeys' | 'needsNumber' | 'findResidentValues' | 'hasRecord' | 'onReassigned'
  >
  /** What follows from values that were entered before the resident had a name, in the record that they had already. */
  onTransferred?: (values: FormRecord) => void
}

export function useOpenRecord<Opened extends OpenedRecord>(
  {
    form,
    name,
    nameKey = 'residentName',
    numberKey = 'certNumId',
    open,
    openFor: beginFor,
    residentChange: whose,
    ...on
  }: OpeningOptions<Opened>,
  /** The page has nothing to save from then on. */
  captureSnapshot: () => void,
  /** Another record stands in the form, with all that was begun in it. */
  keepUnsaved: () => void,
  /** The record that was being written when the device closed the application is there again. */
  goOn: (interrupted: InterruptedForm) => void,
) {
  const loading = ref(true)
  /** Nothing before the record is there. */
  const baseline = shallowRef<Baseline>()
  /** As it was begun. */
  let latest: Opened | undefined
  const id = computed(() => baseline.value?.id)
  const isStored = computed(() => id.value !== undefined)

  const change =
    beginFor &&
    useResidentChange(form, {
      name,
      ...whose,
      async loadRecordFor(person, typed) {
        const { shown = {} } = baseline.value ?? {}
        // What is written until the other record is there would be lost.
        form.state.locked = true
        try {
          await showRecord(await beginFor(person), !!typed)
          if (typed) enter(typed, shown)
        } finally {
          form.state.locked = false
        }
      },
      onAutoFilled(values) {
        // That a stored record gets another resident is a change.
        if (!baseline.value || isStored.value) return
        baseline.value = { ...baseline.value, shown: { ...baseline.value.shown, ...values } }
      },
    })

  /** What was entered in another record, which looked like `shown` then, counts as if it were entered in this one. */
  function enter(typed: FormRecord, shown: FormRecord): void {
    const lists = Object.keys(typed).filter((key) => Array.isArray(typed[key]))
    form.enterValues({ ...typed, ...mergeLists(lists, { now: typed, shown }, form.record) }, '')
    on.onTransferred?.(typed)
    keepUnsaved()
  }

  /** After the form was filled from a row, or stored there. */
  function setBaseline(
    next: Omit<RecordEdit, 'now'>,
    { isCopied, isFound }: Partial<OpenedRecord> = {},
  ): void {
    baseline.value = { ...next, origins: { ...form.origins } }
    // What is stored was meant.
    form.undoEntries.clear()
    form.state.editing = isStored.value
    if (isStored.value) change?.setBaseline(isFound ? 'found' : 'stored')
    else change?.setBaseline(isCopied ? 'copied' : 'typed')
  }

  /**
   * Puts a record into the form. Nothing can be changed until it is there. `isTheirs` says that what was entered and
   * measured until now is about the same resident.
   */
  async function showRecord(found: Opened, isTheirs = false): Promise<void> {
    const { id, record, read = record, origins, begun, isConverted } = found
    latest = found
    form.state.locked = true
    form.state.editing = id !== undefined
    // A new record has whom it was begun for; in a stored one the name alone may be corrected.
    form.state.isChosen = id === undefined
    form.state.day = found.day
    form.state.begins = found.begins
    // What is being measured now is still the former resident's, if there was one.
    if (!loading.value && !isTheirs) form.state.residentSince = Date.now()
    form.load(record, origins)
    await on.onLoaded?.(found)
    await nextTick()
    const shown = isConverted && id !== undefined ? read : { ...form.record }
    setBaseline({ id, read, shown }, found)
    captureSnapshot()
    if (begun) {
      // Over the record as it was opened, so that it counts as changed.
      form.load(begun.record, begun.origins)
      await nextTick()
    }
    form.state.locked = false
    loading.value = false
    keepUnsaved()
  }

  const readStored = (id: RecordId, record: FormRecord) =>
    open({ ...page.query, type: 'edit', id, certNumId: toText(record[numberKey]) })

  /** The record with what became of it here, for whoever goes on after the device has closed the application. */
  function captureUnsavedRecord({ record, origins }: CarriedOverValues) {
    if (!latest || !baseline.value) return undefined
    const { id, shown, origins: before } = baseline.value
    const day = form.state.day || today()
    const opened = { ...latest, id, record: shown, origins: before, day, begins: form.state.begins }
    return {
      route: page.route,
      // Whole records that were handed over are in the form by now.
      query: Object.fromEntries(Object.entries(page.query).filter(([, value]) => !isRecord(value))),
      title: [toText(record[nameKey]), findPage(page.route)?.detailTitle ?? name].filter(Boolean).join('的'),
      certNumId: toText(record[numberKey]),
      opened: { ...opened, read: undefined, begun: undefined, isConverted: undefined, isFound: undefined },
      changes: { record: getChanges(shown, record), origins },
    }
  }

  /** Lays what was written over the record as it is stored by now. */
  async function openAgain({ opened, changes }: InterruptedForm): Promise<Opened> {
    const { id, record: shown } = opened
    const now = { ...shown, ...changes.record }
    const lay = (found: Opened, record: FormRecord) => ({
      ...found,
      begins: opened.begins,
      begun: { ...changes, record },
    })
    try {
      const found = id === undefined ? undefined : await readStored(id, now)
      if (found?.id !== undefined) return lay(found, mergeEdit({ read: shown, shown, now }, found.record))
    } catch (error) {
      if (!(error instanceof RecordDeletedError)) throw error
      $toast(`原来的${name}已被删除，保存后会新建一份`)
    }
    // An update of the application may have added fields.
    const blank = { ...form.record }
    return lay({ ...(opened as Opened), id: undefined, record: { ...blank, ...shown } }, { ...blank, ...now })
  }

  async function load(query: PageQuery): Promise<void> {
    const interrupted = query.interrupted as InterruptedForm | undefined
    try {
      const found = await (interrupted ? openAgain(interrupted) : open(query))
      await showRecord(found)
      if (found.isFound) notifyRecordFound(name, getResidentIdentity(found.record))
    } catch (error) {
      console.error(`打开${name}失败`, errorText(error))
      $toast(error instanceof UserFacingError ? error.message : `${name}加载失败，请重新进入`)
      loading.value = false
      // On a slow device the doctor may have left before.
      if (!isTopPage(page)) return
      return on.onOpenFailed ? on.onOpenFailed() : void $goBack({ refresh: true })
    }
    await nextTick()
    // Who has left meanwhile finds it where it was.
    if (!platform.navigation.pages().some(({ key }) => key === page.key)) return
    if (interrupted) goOn(interrupted)
    else await on.onReady?.()
  }

  /** Another page may have changed the record beneath this one. What the doctor has begun here stays. */
  async function readAgain(): Promise<void> {
    const before = baseline.value
    const isFree = () => form.state.locked !== true
    if (!before || !isFree()) return
    const { id } = before
    const found = id === undefined ? undefined : await readStored(id, form.record).catch(() => undefined)
    // The doctor may have saved meanwhile, or looks at something else.
    const isOpen = baseline.value === before && isFree()
    if (found?.id !== undefined && isOpen) {
      const { read = found.record } = found
      const edit = { ...before, now: { ...form.record } }
      form.fill(getChanges(edit.now, mergeEdit(edit, read)))
      baseline.value = { ...before, read, shown: mergeEdit({ ...before, now: before.shown }, read) }
      if (!isEdited(edit)) captureSnapshot()
    }
    await on.onShownAgain?.()
  }

  const page = usePage({ show: () => void readAgain() })
  // What is written before the record is there would be lost.
  form.state.locked = true
  void load(page.query)

  return {
    loading,
    id,
    isStored,
    baseline,
    /** As the row holds it. */
    stored: computed(() => (isStored.value && baseline.value?.read) || {}),
    resident: () => ({
      certNumId: toText(form.record[numberKey]),
      type: isStored.value ? ('edit' as const) : ('create' as const),
    }),
    showRecord,
    setBaseline,
    captureUnsavedRecord,
    /** Answers whether the record is about whom it names. */
    confirmResident: async () => !change || change.confirmResident(),
  }
}
