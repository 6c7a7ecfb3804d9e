/** Opens a record in the form of a page, keeps track of the doctor's changes, and restores unsaved ones. */
import { computed, nextTick, ref, shallowRef } from 'vue'
import { today } from '@/common/dates'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isRecord, toText } from '@/common/values'
import { isTopPage, usePage } from '@/navigation/page'
import { findPage } from '@/navigation/registry'
import { $goBack } from '@/navigation/shortcuts'
import { type PageQuery, platform } from '@/platform'
import { isEdited, mergeEdit, mergeLists, type RecordEdit, type RecordId } from '@/records/store-record'
import { RecordDeletedError, UserFacingError } from '@/records/user-facing-errors'
import { getChanges } from '@/records/versions'
import type { CarriedOverValues } from './carry-over'
import type { InterruptedForm } from './interrupted-forms'
import type { Form, FormRecord, Origins } from './types'
import {
  getResidentIdentity,
  notifyRecordFound,
  type ResidentChangeOptions,
  type ResidentIdentity,
  useResidentChange,
} from './use-resident-change'

export interface OpenedRecord {
  record: FormRecord
  origins?: Origins
  /** The ID of the stored record. Undefined for a new one. */
  id?: RecordId
  /** The record as stored, if the page has added values to `record`. */
  read?: FormRecord
  /** Unsaved values from a draft or an interrupted form. They count as the doctor's changes. */
  begun?: CarriedOverValues
  /**
   * The record contains values that were converted from another one. They are saved even if the doctor changes nothing.
   */
  isConverted?: true
  /** A new record that contains values of the resident's earlier ones. */
  isCopied?: boolean
  /** The resident already had this record, so it was opened instead of a new one. */
  isFound?: true
  /** The day of the record, if the form has no field for it. */
  day?: string
  /** Further records that the next save creates for the resident, by their kinds. */
  begins?: readonly string[]
}

/** The record as opened or last saved. Differences between it and the form are the doctor's changes. */
export interface Baseline extends Omit<RecordEdit, 'now'> {
  origins: Origins
}

export interface RecordOpeningOptions<Opened extends OpenedRecord> {
  form: Form
  /** The name of the record in messages, such as "体检". */
  name: string
  /** The keys of the resident's name and ID number. */
  nameKey?: string
  numberKey?: string
  /** Reads the record or creates a new one. Throws a `UserFacingError` if that isn't possible. */
  open: (query: PageQuery) => Promise<Opened>
  /** Runs when a record has been loaded into the form. Values that it fills in don't count as the doctor's changes. */
  onLoaded?: (opened: Opened) => unknown
  /** Runs once the page shows the record, unless it was restored from an interrupted form. */
  onReady?: () => unknown
  /** Runs if the record can't be opened. By default, the page closes. */
  onOpenFailed?: () => void
  /** Runs when the doctor returns to the page, after the stored record was read again. */
  onShownAgain?: () => unknown
  /**
   * Returns the record for another resident, when the doctor changes the name or ID number. Without this function, the
   * form keeps its values.
   */
  openFor?: (resident: ResidentIdentity) => Promise<Opened> | Opened
  residentChange?: Pick<
    ResidentChangeOptions,
    'residentKeys' | 'needsNumber' | 'findResidentValues' | 'hasRecord' | 'onReassigned'
  >
  /**
   * Runs after entered values were transferred to the resident's own record. That happens if the doctor enters the
   * values first and the resident later.
   */
  onTransferred?: (values: FormRecord) => void
}

export function useOpenRecord<Opened extends OpenedRecord>(
  {
    form,
    name,
    nameKey = 'residentName',
    numberKey = 'certNumId',
    open,
    openFor,
    residentChange,
    ...callbacks
  }: RecordOpeningOptions<Opened>,
  /** Marks the form as unchanged. */
  captureSnapshot: () => void,
  /** Stores the unsaved changes, in case the device closes the application. */
  autosaveForm: () => void,
  /** Runs when an interrupted form has been restored. */
  onRestored: (interrupted: InterruptedForm) => void,
) {
  const loading = ref(true)
  /** Undefined until the record is loaded. */
  const baseline = shallowRef<Baseline>()
  /** The open record as it was passed to `showRecord`. */
  let lastOpenedRecord: Opened | undefined
  const recordId = computed(() => baseline.value?.id)
  const isRecordStored = computed(() => recordId.value !== undefined)

  const residentTracker =
    openFor &&
    useResidentChange(form, {
      name,
      ...residentChange,
      async loadRecordFor(resident, enteredValues) {
        const { shown = {} } = baseline.value ?? {}
        // Locks the form, because input would be lost when the other record is loaded.
        form.state.locked = true
        try {
          await showRecord(await openFor(resident), !!enteredValues)
          if (enteredValues) transferEnteredValues(enteredValues, shown)
        } finally {
          form.state.locked = false
        }
      },
      onAutoFilled(values) {
        // A stored record keeps its baseline, because another resident is a change that has to be saved.
        if (!baseline.value || isRecordStored.value) return
        baseline.value = { ...baseline.value, shown: { ...baseline.value.shown, ...values } }
      },
    })

  /**
   * Enters values from another record into the open one. `formerBaseline` shows which rows of its lists the doctor has
   * changed.
   */
  function transferEnteredValues(enteredValues: FormRecord, formerBaseline: FormRecord): void {
    const listKeys = Object.keys(enteredValues).filter((key) => Array.isArray(enteredValues[key]))
    form.enterValues(
      {
        ...enteredValues,
        ...mergeLists(listKeys, { now: enteredValues, shown: formerBaseline }, form.record),
      },
      '',
    )
    callbacks.onTransferred?.(enteredValues)
    autosaveForm()
  }

  /** Call this when a record was loaded or saved. Later changes count as the doctor's. */
  function setBaseline(
    nextBaseline: Omit<RecordEdit, 'now'>,
    { isCopied, isFound }: Partial<OpenedRecord> = {},
  ): void {
    baseline.value = { ...nextBaseline, origins: { ...form.origins } }
    // Saved values are no typos, so correcting them later restores nothing.
    form.undoEntries.clear()
    form.state.editing = isRecordStored.value
    if (isRecordStored.value) residentTracker?.setBaseline(isFound ? 'found' : 'stored')
    else residentTracker?.setBaseline(isCopied ? 'copied' : 'typed')
  }

  /**
   * Loads a record into the form, which is locked meanwhile. With `isSameResident`, earlier readings remain valid for
   * this record.
   */
  async function showRecord(openedRecord: Opened, isSameResident = false): Promise<void> {
    const { id, record, read = record, origins, begun, isConverted } = openedRecord
    lastOpenedRecord = openedRecord
    form.state.locked = true
    form.state.editing = id !== undefined
    form.state.saved = false
    // In a new record, typing another name clears the ID number. In a stored record, the doctor may only be correcting
    // the name.
    form.state.isChosen = id === undefined
    form.state.day = openedRecord.day
    form.state.begins = openedRecord.begins
    // Earlier readings belong to the former resident.
    if (!loading.value && !isSameResident) form.state.residentSince = Date.now()
    form.load(record, origins)
    await callbacks.onLoaded?.(openedRecord)
    await nextTick()
    const shownRecord = isConverted && id !== undefined ? read : { ...form.record }
    setBaseline({ id, read, shown: shownRecord }, openedRecord)
    captureSnapshot()
    if (begun) {
      // Loaded after the baseline was set, so that these values count as changes.
      form.load(begun.record, begun.origins)
      await nextTick()
    }
    form.state.locked = false
    loading.value = false
    autosaveForm()
  }

  const openStoredRecord = (id: RecordId, record: FormRecord) =>
    open({ ...page.query, type: 'edit', id, certNumId: toText(record[numberKey]) })

  /**
   * Returns the open record with its unsaved changes, so that it can be restored after the device has closed the
   * application.
   */
  function captureUnsavedRecord({ record, origins }: CarriedOverValues) {
    if (!lastOpenedRecord || !baseline.value) return undefined
    const { id, shown, origins: baselineOrigins } = baseline.value
    const day = form.state.day || today()
    const recordToRestore = {
      ...lastOpenedRecord,
      id,
      record: shown,
      origins: baselineOrigins,
      day,
      begins: form.state.begins,
    }
    return {
      route: page.route,
      // Omits whole records from the query, because their values are in the form.
      query: Object.fromEntries(Object.entries(page.query).filter(([, value]) => !isRecord(value))),
      title: [toText(record[nameKey]), findPage(page.route)?.detailTitle ?? name].filter(Boolean).join('的'),
      certNumId: toText(record[numberKey]),
      opened: {
        ...recordToRestore,
        read: undefined,
        begun: undefined,
        isConverted: undefined,
        isFound: undefined,
      },
      changes: { record: getChanges(shown, record), origins },
    }
  }

  /** Opens the stored version of an interrupted record, and adds the doctor's unsaved changes. */
  async function restoreInterruptedRecord({ opened, changes }: InterruptedForm): Promise<Opened> {
    const { id, record: shownRecord } = opened
    const unsavedRecord = { ...shownRecord, ...changes.record }
    const addUnsavedChanges = (openedRecord: Opened, record: FormRecord) => ({
      ...openedRecord,
      begins: opened.begins,
      begun: { ...changes, record },
    })
    try {
      const storedRecord = id === undefined ? undefined : await openStoredRecord(id, unsavedRecord)
      if (storedRecord?.id !== undefined)
        return addUnsavedChanges(
          storedRecord,
          mergeEdit({ read: shownRecord, shown: shownRecord, now: unsavedRecord }, storedRecord.record),
        )
    } catch (error) {
      if (!(error instanceof RecordDeletedError)) throw error
      $toast(`原来的${name}已被删除，保存后会新建一份`)
    }
    // The form is still blank here. Its keys complete the record, because an update of the application may have added
    // fields.
    const blankRecord = { ...form.record }
    return addUnsavedChanges(
      { ...(opened as Opened), id: undefined, record: { ...blankRecord, ...shownRecord } },
      { ...blankRecord, ...unsavedRecord },
    )
  }

  async function openFromQuery(query: PageQuery): Promise<void> {
    const interruptedForm = query.interrupted as InterruptedForm | undefined
    try {
      const openedRecord = await (interruptedForm ? restoreInterruptedRecord(interruptedForm) : open(query))
      await showRecord(openedRecord)
      if (openedRecord.isFound) notifyRecordFound(name, getResidentIdentity(openedRecord.record))
    } catch (error) {
      console.error(`打开${name}失败`, errorText(error))
      $toast(error instanceof UserFacingError ? error.message : `${name}加载失败，请重新进入`)
      loading.value = false
      // The doctor may have left the page while the record was loading.
      if (!isTopPage(page)) return
      return callbacks.onOpenFailed ? callbacks.onOpenFailed() : void $goBack({ refresh: true })
    }
    await nextTick()
    // If the page was closed meanwhile, the interrupted form stays stored.
    if (!platform.navigation.pages().some(({ key }) => key === page.key)) return
    if (interruptedForm) onRestored(interruptedForm)
    else await callbacks.onReady?.()
  }

  /** Reads the stored record again, because another page may have changed it. Unsaved changes stay. */
  async function reloadStoredRecord(): Promise<void> {
    const formerBaseline = baseline.value
    const isEditable = () => form.state.locked !== true
    if (!formerBaseline || !isEditable()) return
    const { id } = formerBaseline
    const reloadedRecord =
      id === undefined ? undefined : await openStoredRecord(id, form.record).catch(() => undefined)
    // Meanwhile, the doctor may have saved the record or opened another one.
    const isStillOpen = baseline.value === formerBaseline && isEditable()
    if (reloadedRecord?.id !== undefined && isStillOpen) {
      const { read = reloadedRecord.record } = reloadedRecord
      const unsavedEdit = { ...formerBaseline, now: { ...form.record } }
      form.fill(getChanges(unsavedEdit.now, mergeEdit(unsavedEdit, read)))
      baseline.value = {
        ...formerBaseline,
        read,
        shown: mergeEdit({ ...formerBaseline, now: formerBaseline.shown }, read),
      }
      if (!isEdited(unsavedEdit)) captureSnapshot()
    }
    await callbacks.onShownAgain?.()
  }

  const page = usePage({ show: () => void reloadStoredRecord() })
  // Locks the form, because input would be lost when the record is loaded.
  form.state.locked = true
  void openFromQuery(page.query)

  return {
    loading,
    id: recordId,
    isStored: isRecordStored,
    baseline,
    /** The record as stored. Empty for a new one. */
    stored: computed(() => (isRecordStored.value && baseline.value?.read) || {}),
    resident: () => ({
      certNumId: toText(form.record[numberKey]),
      type: isRecordStored.value ? ('edit' as const) : ('create' as const),
    }),
    showRecord,
    setBaseline,
    captureUnsavedRecord,
    /** Returns whether the record belongs to the entered resident. If in doubt, asks the doctor. */
    confirmResident: async () => !residentTracker || residentTracker.confirmResident(),
  }
}
