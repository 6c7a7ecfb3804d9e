/**
 * The page of one record about one resident, whatever its kind: it opens the record, shows where something is missing,
 * stores what the doctor has changed, and goes on with what is stored.
 */
import { computed, nextTick, ref, shallowRef } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import { usePage } from '@/navigation/page'
import type { PageGuard } from '@/navigation/unsaved-changes'
import { type PageQuery, platform } from '@/platform'
import { Refusal } from '@/records/refusal'
import { type Edit, isEdited, joinEdit, type RecordId, type StoredEdit } from '@/records/store-record'
import { changesOf } from '@/records/versions'
import { checkForm, type Failure, messagesOf, type Rules } from './checks'
import type { Carried } from './natures'
import { showFirstError } from './show-first-error'
import { type Form, type FormRecord, fieldWith, type Origins } from './types'
import { useRecordPage } from './use-record-page'
import { type Person, type ResidentChange, useResidentChange } from './use-resident-change'

export interface OpenedRecord {
  record: FormRecord
  origins?: Origins
  /** What a save changes; none yet for a new record. */
  id?: RecordId
  /** As the row holds it, where the record has more already. */
  read?: FormRecord
  /** What the doctor had begun to write over it. */
  begun?: Carried
  /** It begins with values of the resident's earlier records. */
  isCopied?: boolean
}

/** What a page has open, from the moment when the doctor can change it. */
export interface OpenEdit extends Omit<Edit, 'now'> {
  origins: Origins
}

/** The same with what the doctor has made of it. */
export interface FormEdit extends Edit {
  origins: Origins
}

interface ResidentRecord<Opened extends OpenedRecord> {
  form: Form
  /** What doctors call the record. */
  name: string
  /** Reads what the page begins with. What it refuses, it says with a `Refusal`. */
  open: (query: PageQuery) => Promise<Opened>
  /** What follows from the loaded values. It belongs to the record as it was opened, and is no change of the doctor's. */
  opened?: (opened: Opened) => unknown
  /** The doctor sees the record. */
  ready?: () => unknown
  /** There is nothing that the page could show. */
  notOpened?: () => void
  /** The page that covered this one is gone, and with it what has changed beneath it was read. */
  shownAgain?: () => unknown
  /** Holds the resident's ID number. */
  numberKey?: string
  /** For records whose values are the resident's: what one begins with when the doctor names somebody else. */
  beginFor?: (person: Person) => Promise<Opened> | Opened
  whose?: Pick<ResidentChange, 'about' | 'needsNumber' | 'knownOf'>
  /** What has to be certain before a save. Answers false when the doctor thinks better of it. */
  settle?: () => Promise<boolean> | boolean
  rules?: (form: Form) => Rules
  /** How the doctor hears what is missing; usually by the messages of the checks. */
  tell?: (failures: readonly Failure[]) => Promise<void>
  /** Asked once nothing is missing. Answers false when the doctor thinks better of it. */
  confirm?: () => Promise<boolean>
  save: (edit: FormEdit) => Promise<StoredEdit> | StoredEdit
  /** What else a save brings about, each step in words for the doctor. Nothing that fails here takes the save back. */
  follow?: (record: FormRecord) => Promise<{ done: string[]; failed: string[] } | undefined>
  /** The tabs between which the doctor can choose. */
  tabs?: readonly string[]
  /** What the page has to save, where its form may show something else. */
  written?: () => FormRecord
  /** What was begun on pages beside this one, and is left together with it. */
  beside?: PageGuard
  unload?: () => void
}

/** How a save along the way differs from the doctor's own. */
interface AlongTheWay {
  /** Demands nothing else. */
  keys?: readonly string[]
  /** Said in place of "保存成功"; nothing is said for the empty text. */
  told?: string
}

export function useResidentRecord<Opened extends OpenedRecord>({
  form,
  name,
  open,
  opened,
  ready,
  notOpened,
  shownAgain,
  numberKey = 'certNumId',
  beginFor,
  whose,
  settle,
  rules,
  tell,
  confirm,
  save,
  follow,
  tabs = [],
  written = () => form.record,
  beside,
  unload,
}: ResidentRecord<Opened>) {
  /** The element that holds the form. */
  const root = ref<HTMLElement>()
  const loading = ref(true)
  const tab = ref(tabs[0] ?? '')
  /** Nothing before the record is there. */
  const known = shallowRef<OpenEdit>()
  const id = computed(() => known.value?.id)
  const isStored = computed(() => id.value !== undefined)

  const change =
    beginFor &&
    useResidentChange(form, {
      name,
      ...whose,
      beginFor: async (person) => begin(await beginFor(person)),
      learned(values) {
        const opened = known.value
        // That a stored record gets another resident is a change.
        if (opened && !isStored.value) known.value = { ...opened, shown: { ...opened.shown, ...values } }
      },
    })

  const page = useRecordPage({
    record: written,
    resident: () => ({ certNumId: text(form.record[numberKey]), type: isStored.value ? 'edit' : 'create' }),
    save: () => store(),
    state: form.state,
    beside,
    unload,
  })

  /** After the form was filled from a row, or stored there. */
  function goOnWith(next: Omit<Edit, 'now'>, isCopied = false): void {
    known.value = { ...next, origins: { ...form.origins } }
    form.state.editing = isStored.value
    change?.remember(isStored.value ? 'stored' : isCopied ? 'copied' : 'typed')
  }

  /** Puts a record into the form. Nothing can be changed until it is there. */
  async function begin(found: Opened): Promise<void> {
    const { id, record, read = record, origins, begun, isCopied } = found
    form.state.locked = true
    form.state.editing = id !== undefined
    // What is being measured now is still the former resident's, if there was one.
    if (!loading.value) form.state.residentSince = Date.now()
    form.load(record, origins)
    await opened?.(found)
    await nextTick()
    goOnWith({ id, read, shown: { ...form.record } }, isCopied)
    page.captureSnapshot()
    if (begun) {
      // Over the record as it was opened, so that it counts as changed.
      form.load(begun.record, begun.origins)
      await nextTick()
    }
    form.state.locked = false
    loading.value = false
  }

  async function load(): Promise<void> {
    try {
      await begin(await open(page.query))
    } catch (error) {
      console.error(`打开${name}失败`, errorText(error))
      $toast(error instanceof Refusal ? error.message : `${name}加载失败，请重新进入`)
      loading.value = false
      return notOpened?.()
    }
    await nextTick()
    await ready?.()
  }

  /** Another page may have changed the record beneath this one. */
  async function readAgain(): Promise<void> {
    const before = known.value
    if (!before || form.state.locked === true) return
    const { id } = before
    const query = { ...page.query, type: 'edit', id, certNumId: text(form.record[numberKey]) }
    const found = id === undefined ? undefined : await open(query).catch(() => undefined)
    if (found?.id !== undefined && known.value === before) {
      const { read = found.record } = found
      const edit = { ...before, now: { ...form.record } }
      form.fill(changesOf(edit.now, joinEdit(edit, read)))
      known.value = { ...before, read, shown: joinEdit({ ...before, now: before.shown }, read) }
      if (!isEdited(edit)) page.captureSnapshot()
    }
    await shownAgain?.()
  }
  usePage({ show: () => void readAgain() })

  /** Answers whether nothing is missing. Otherwise it says what, and shows the first place, on whatever tab it is. */
  function isComplete(keys?: readonly string[]): boolean {
    const failures = rules ? checkForm(form, rules(form), keys) : []
    if (!failures[0]) return true
    const place = fieldWith(form.table, failures[0].key)?.card.tab
    if (place !== undefined && tabs.includes(place)) tab.value = place
    void showMissing(failures)
    return false
  }

  async function showMissing(failures: readonly Failure[]): Promise<void> {
    if (tell) await tell(failures)
    else $toast(messagesOf(failures).join('\n'))
    await showFirstError(root.value)
  }

  async function storeOnce({ keys, told }: AlongTheWay): Promise<boolean> {
    if (!known.value || !(await page.settled())) return false
    if ((settle && !(await settle())) || (change && !(await change.settleResident()))) return false
    if (!isComplete(keys) || (confirm && !(await confirm()))) return false
    const now = { ...form.record }
    let message: string
    try {
      const { id, record, read, told: more } = await save({ ...known.value, now })
      message = told ?? more ?? '保存成功'
      // What was typed meanwhile is still to be saved.
      const typed = changesOf(now, form.record)
      const stored = Object.entries({ ...record, ...typed })
      form.fill(Object.fromEntries(stored.filter(([key, value]) => form.record[key] !== value)))
      goOnWith({ id, read, shown: { ...now, ...record } })
      if (!Object.keys(typed).length) page.captureSnapshot()
    } catch (error) {
      console.error(`保存${name}失败`, errorText(error))
      $toast(error instanceof Refusal ? error.message : `保存失败：${translateError(error)}`)
      return false
    }
    const { done, failed } = (await follow?.(form.record)) ?? { done: [], failed: [] }
    const lines = [...done, ...failed, failed.length ? `${name}已保存` : message].filter(Boolean)
    if (lines.length) $toast(lines.join('\n'))
    // With a failed step the page stays, and the next save tries again.
    if (failed.length) platform.events.emit('refresh', { refresh: true })
    return !failed.length
  }

  let latest: Promise<unknown> = Promise.resolve()

  /** Saves wait for each other: of two first ones the second changes the record that the first has made. */
  function store(way: AlongTheWay = {}): Promise<boolean> {
    const saved = latest.then(() => storeOnce(way))
    latest = saved.catch(() => false)
    return saved
  }

  void load()

  return {
    ...page,
    root,
    loading,
    tab,
    id,
    isStored,
    opened: known,
    /** As the row holds it. */
    stored: computed(() => (isStored.value && known.value?.read) || {}),
    begin,
    isComplete,
    /** Saves along the way; answers whether the record is stored. */
    store,
  }
}
