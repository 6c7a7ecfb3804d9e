/**
 * The page of one record about one resident, whatever its kind: it opens the record, shows where something is missing,
 * stores what the doctor has changed, and goes on with what is stored.
 */
import { computed, nextTick, ref, shallowRef } from 'vue'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { text } from '@/common/values'
import { type PageQuery, platform } from '@/platform'
import { Refusal } from '@/records/refusal'
import type { Edit, RecordId, StoredEdit } from '@/records/store-record'
import { changesOf } from '@/records/versions'
import { checkForm, type Failure, messagesOf, type Rules } from './checks'
import { showFirstError } from './show-first-error'
import { type Form, type FormRecord, fieldWith, type Origins } from './types'
import { useRecordPage } from './use-record-page'
import { type Person, useResidentChange } from './use-resident-change'

export interface OpenedRecord {
  record: FormRecord
  origins?: Origins
  /** What a save changes; none yet for a new record. */
  id?: RecordId
  /** It begins with values of the resident's earlier records. */
  isCopied?: boolean
}

interface ResidentRecord<Opened extends OpenedRecord> {
  form: Form
  /** What doctors call the record. */
  name: string
  /** Reads what the page begins with. What it refuses, it says with a `Refusal`. */
  open: (query: PageQuery) => Promise<Opened>
  /** What follows from the loaded values. It belongs to the record as it was opened, and is no change of the doctor's. */
  opened?: (opened: Opened) => unknown
  /** There is nothing that the page could show. */
  notOpened?: () => void
  /** For records whose values are the resident's: what one begins with when the doctor names somebody else. */
  beginFor?: (person: Person) => Promise<Opened> | Opened
  /** What the record notes about the person beside name and ID number. */
  about?: readonly string[]
  /** What has to be certain before a save. Answers false when the doctor thinks better of it. */
  settle?: () => Promise<boolean> | boolean
  rules?: (form: Form) => Rules
  /** Asked once nothing is missing. Answers false when the doctor thinks better of it. */
  confirm?: () => Promise<boolean>
  save: (edit: Edit) => Promise<StoredEdit> | StoredEdit
  /** What else a save brings about, each step in words for the doctor. Nothing that fails here takes the save back. */
  follow?: (record: FormRecord) => Promise<{ done: string[]; failed: string[] }>
  /** The tabs between which the doctor can choose. */
  tabs?: readonly string[]
}

export function useResidentRecord<Opened extends OpenedRecord>({
  form,
  name,
  open,
  opened,
  notOpened,
  beginFor,
  about,
  settle,
  rules,
  confirm,
  save,
  follow,
  tabs = [],
}: ResidentRecord<Opened>) {
  /** The element that holds the form. */
  const root = ref<HTMLElement>()
  const loading = ref(true)
  const tab = ref(tabs[0] ?? '')
  /** Nothing before the record is there. */
  const known = shallowRef<Omit<Edit, 'now'>>()
  const id = computed(() => known.value?.id)
  const isStored = computed(() => id.value !== undefined)

  const change =
    beginFor &&
    useResidentChange(form, {
      name,
      about,
      beginFor: async (person) => begin(await beginFor(person)),
    })

  const page = useRecordPage({
    record: () => form.record,
    resident: () => ({ certNumId: text(form.record.certNumId), type: isStored.value ? 'edit' : 'create' }),
    save: store,
  })

  /** After the form was filled from the row with this id, or stored there. */
  function goOnWith(id: RecordId | undefined, read: FormRecord, isCopied = false): void {
    known.value = { id, read, shown: { ...form.record } }
    form.state.editing = id !== undefined
    change?.remember(id !== undefined ? 'stored' : isCopied ? 'copied' : 'typed')
  }

  /** Puts a record into the form. Nothing can be changed until it is there. */
  async function begin(found: Opened): Promise<void> {
    form.state.locked = true
    form.state.editing = found.id !== undefined
    // What is being measured now is still the former resident's, if there was one.
    if (!loading.value) form.state.residentSince = Date.now()
    form.load(found.record, found.origins)
    await opened?.(found)
    await nextTick()
    goOnWith(found.id, found.record, found.isCopied)
    page.captureSnapshot()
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
      notOpened?.()
    }
  }

  /** Says what is missing, and shows the first place, on whatever tab it is. */
  function show(failures: readonly Failure[]): void {
    $toast(messagesOf(failures).join('\n'))
    const place = fieldWith(form.table, failures[0]!.key)?.card.tab
    if (place !== undefined && tabs.includes(place)) tab.value = place
    void showFirstError(root.value)
  }

  async function store(): Promise<boolean> {
    if (!known.value) return false
    if ((settle && !(await settle())) || (change && !(await change.settleResident()))) return false
    const failures = rules ? checkForm(form, rules(form)) : []
    if (failures.length) {
      show(failures)
      return false
    }
    if (confirm && !(await confirm())) return false
    let told: string
    try {
      const { id, record, read, ...stored } = await save({ ...known.value, now: { ...form.record } })
      told = stored.told ?? '保存成功'
      form.fill(changesOf(form.record, record))
      goOnWith(id, read)
    } catch (error) {
      console.error(`保存${name}失败`, errorText(error))
      $toast(error instanceof Refusal ? error.message : `保存失败：${translateError(error)}`)
      return false
    }
    const { done, failed } = (await follow?.(form.record)) ?? { done: [], failed: [] }
    $toast([...done, ...failed, failed.length ? `${name}已保存` : told].join('\n'))
    if (!failed.length) return true
    // The page stays, and the next save tries again.
    page.captureSnapshot()
    platform.events.emit('refresh', { refresh: true })
    return false
  }

  void load()

  return {
    ...page,
    root,
    loading,
    tab,
    id,
    isStored,
    /** As the row holds it. */
    stored: computed(() => (isStored.value && known.value?.read) || {}),
    begin,
  }
}
