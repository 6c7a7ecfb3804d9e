import { computed, ref, shallowRef, watch } from 'vue'
import { isSettingOn } from '@/config/settings'
import { type CarriedOverValues, carryOver, isDateWithoutFinding, updateDerivedValues } from '@/forms/natures'
import type { Form } from '@/forms/types'
import { isSameValue } from '@/records/versions'
import { isClassDerived } from '../form/codes'
import { loadImportMapping } from '../import-sources'
import { type VisitKind, type VisitKindName, visitKindNames } from '../kind'
import {
  buildImportData,
  getFormDay,
  type ImportContext,
  type ImportItem,
  resolveImportFields,
} from './items'
import { type HistoryRecord, readHistory, readHistoryData } from './read-history'

/** The resident's earlier visits, the chosen one among them, and what of it the doctor wants in the open form. */
export function useEarlierVisits(
  form: Form,
  kind: Pick<VisitKind, 'name' | 'classedBy' | 'afterConversion'>,
  opened: () => CarriedOverValues,
  certNumId: () => string,
  /** The doctor is choosing. */
  isOpen = () => true,
) {
  const visits = shallowRef<readonly HistoryRecord[]>([])
  const isLoading = ref(false)
  const chosen = shallowRef<HistoryRecord>()
  const read = shallowRef<Pick<ImportContext, 'source' | 'target' | 'sourceData' | 'day'>>()
  /** Devices go on measuring meanwhile, and nothing old takes the place of what they tell. */
  const items = computed<readonly ImportItem[] | undefined>((before) =>
    isOpen() ? read.value && resolveImportFields({ ...read.value, form, opened: opened() }) : before,
  )
  /** What can be taken over without replacing what this visit has found. */
  const free = computed(() => (items.value ?? []).flatMap(({ isKept, keys }) => (isKept ? [] : keys[0]!)))
  const wanted = ref<string[]>([])
  const ticked = computed({
    get: () => free.value.filter((key) => wanted.value.includes(key)),
    set: (keys) => {
      wanted.value = keys
    },
  })
  let latestLoad = 0

  /** The open form's own kind comes first. */
  const kinds = computed(() => {
    const known = visitKindNames.filter((name) => visits.value.some(({ kind }) => kind === name))
    return known.toSorted((a, b) => Number(b === kind.name) - Number(a === kind.name))
  })

  const newestOf = (name: VisitKindName) => visits.value.find(({ kind }) => kind === name)

  async function choose(visit: HistoryRecord | undefined) {
    chosen.value = visit
    read.value = undefined
    ticked.value = []
    if (!visit) return
    const [source, target, sourceData] = await Promise.all([
      loadImportMapping(visit.kind),
      loadImportMapping(kind.name),
      readHistoryData(visit).catch((error) => {
        console.error('历史随访读取失败', error)
        return {}
      }),
    ])
    if (chosen.value !== visit) return
    read.value = { source, target, sourceData, day: visit.dateText }
    ticked.value = (items.value ?? []).filter((item) => item.ticked).map(({ keys }) => keys[0]!)
  }

  async function load() {
    const thisLoad = ++latestLoad
    isLoading.value = true
    const found = await readHistory(certNumId())
    if (thisLoad !== latestLoad) return
    isLoading.value = false
    visits.value = found
    await choose(newestOf(kind.name) ?? found[0])
  }

  function forget() {
    latestLoad++
    isLoading.value = false
    visits.value = []
    void choose(undefined)
  }
  watch(certNumId, forget)

  /** Lays what is ticked over the form's record; answers how many fields that were. */
  function take(): number {
    const { data, count, fields } = buildImportData(items.value ?? [], ticked.value)
    const { kind: from, dateText = '' } = chosen.value ?? {}
    const { origins } = carryOver(form.definition, data, dateText, getFormDay(form))
    const isItself = form.state.editing && from === kind.name && dateText === getFormDay(form)
    // What this visit has said itself is no older because an earlier one says the same, nor newer because it is stored.
    const isKnown = (key: string) =>
      !(key in data) ||
      ((isItself || form.origins[key]?.day === undefined) && isSameValue(form.record[key], data[key]))
    const isNews = ({ keys, dayKey = '' }: ImportItem) => ![...keys, dayKey].every(isKnown)
    const news = fields.filter(isNews).flatMap((field) => Object.keys(field.data))
    const isTaken = ([key]: [string, unknown]) =>
      news.includes(key) && !isDateWithoutFinding(form.definition, data, key)
    // A date that is taken over on purpose is filled in, too.
    form.fill(Object.fromEntries(Object.entries(data).filter(isTaken)), origins)
    updateDerivedValues(form, Object.keys(data))
    // Without limits the class is the doctor's own.
    const isJudged = isSettingOn(form.settings().followupClass?.value) && isClassDerived(form.record)
    if (isJudged && kind.classedBy?.some((key) => key in data)) kind.afterConversion?.(form)
    return count
  }

  return { visits, isLoading, kinds, newestOf, chosen, choose, items, free, ticked, load, take }
}
