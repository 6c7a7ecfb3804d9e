import { computed, ref, shallowRef, watch } from 'vue'
import { isSettingOn } from '@/config/settings'
import {
  type CarriedOverValues,
  getCarriedOverValues,
  isDateWithoutFinding,
  updateDerivedValues,
} from '@/forms/carry-over'
import type { Form } from '@/forms/types'
import { isSameValue } from '@/records/versions'
import { isClassDerived } from '../form/codes'
import { loadImportMapping } from '../import-mappings'
import { type VisitKind, type VisitKindName, visitKindNames } from '../kind'
import {
  buildImportData,
  getFormDay,
  type ImportContext,
  type ImportItem,
  resolveImportFields,
} from './items'
import { type HistoryRecord, readVisitData, readVisitHistory } from './read-history'

/** Loads the resident's earlier visits, and imports the values that the doctor selects in one of them. */
export function useEarlierVisits(
  form: Form,
  kind: Pick<VisitKind, 'name' | 'classedBy' | 'afterConversion'>,
  getOpenedValues: () => CarriedOverValues,
  getCertNumId: () => string,
  isPopupOpen = () => true,
) {
  const visits = shallowRef<readonly HistoryRecord[]>([])
  const isLoading = ref(false)
  const selectedVisit = shallowRef<HistoryRecord>()
  const selectedImportContext = shallowRef<Pick<ImportContext, 'source' | 'target' | 'sourceData' | 'day'>>()
  /** The importable values. They are updated while the popup is open, because devices may measure values meanwhile. */
  const importableItems = computed<readonly ImportItem[] | undefined>((previousItems) =>
    isPopupOpen()
      ? selectedImportContext.value &&
        resolveImportFields({ ...selectedImportContext.value, form, opened: getOpenedValues() })
      : previousItems,
  )
  /** Excludes the values that this visit has already. */
  const selectableKeys = computed(() =>
    (importableItems.value ?? []).flatMap(({ isKept, keys }) => (isKept ? [] : keys[0]!)),
  )
  /** The keys that the doctor has selected. Some may no longer be selectable. */
  const lastSelectedKeys = ref<string[]>([])
  const selectedKeys = computed({
    get: () => selectableKeys.value.filter((key) => lastSelectedKeys.value.includes(key)),
    set: (keys) => {
      lastSelectedKeys.value = keys
    },
  })
  /** Counts the loads, so that the result of an older one is dropped. */
  let latestLoadNumber = 0

  /** The kinds of the resident's visits. That of the open visit comes first. */
  const visitKinds = computed(() => {
    const kindsWithVisits = visitKindNames.filter((name) => visits.value.some(({ kind }) => kind === name))
    return kindsWithVisits.toSorted((a, b) => Number(b === kind.name) - Number(a === kind.name))
  })

  const getLatestVisit = (name: VisitKindName) => visits.value.find(({ kind }) => kind === name)

  async function selectVisit(visit: HistoryRecord | undefined) {
    selectedVisit.value = visit
    selectedImportContext.value = undefined
    selectedKeys.value = []
    if (!visit) return
    const [source, target, sourceData] = await Promise.all([
      loadImportMapping(visit.kind),
      loadImportMapping(kind.name),
      readVisitData(visit).catch((error) => {
        console.error('历史随访读取失败', error)
        return {}
      }),
    ])
    if (selectedVisit.value !== visit) return
    selectedImportContext.value = { source, target, sourceData, day: visit.dateText }
    selectedKeys.value = (importableItems.value ?? [])
      .filter((item) => item.isPreselected)
      .map(({ keys }) => keys[0]!)
  }

  async function loadVisits() {
    const loadNumber = ++latestLoadNumber
    isLoading.value = true
    const foundVisits = await readVisitHistory(getCertNumId())
    if (loadNumber !== latestLoadNumber) return
    isLoading.value = false
    visits.value = foundVisits
    await selectVisit(getLatestVisit(kind.name) ?? foundVisits[0])
  }

  function clearVisits() {
    latestLoadNumber++
    isLoading.value = false
    visits.value = []
    void selectVisit(undefined)
  }
  watch(getCertNumId, clearVisits)

  /** Copies the selected values into the form. Returns the number of fields. */
  function importSelected(): number {
    const { data, count, fields } = buildImportData(importableItems.value ?? [], selectedKeys.value)
    const { kind: sourceKind, dateText = '' } = selectedVisit.value ?? {}
    const { origins } = getCarriedOverValues(form.definition, data, dateText, getFormDay(form))
    const isSameVisit = form.state.editing && sourceKind === kind.name && dateText === getFormDay(form)
    // Skips equal values that this visit has recorded itself, because the import would mark them as copied from the
    // earlier visit. If both are the same visit, it skips all equal values.
    const isUnchanged = (key: string) =>
      !(key in data) ||
      ((isSameVisit || form.origins[key]?.day === undefined) && isSameValue(form.record[key], data[key]))
    const hasChanges = ({ keys, dayKey = '' }: ImportItem) => ![...keys, dayKey].every(isUnchanged)
    const changedKeys = fields.filter(hasChanges).flatMap((field) => Object.keys(field.data))
    const shouldImport = ([key]: [string, unknown]) =>
      changedKeys.includes(key) && !isDateWithoutFinding(form.definition, data, key)
    // Fills in `data`, because `getCarriedOverValues` omits dates, even those that the doctor has selected.
    form.fill(Object.fromEntries(Object.entries(data).filter(shouldImport)), origins)
    updateDerivedValues(form, Object.keys(data))
    // Recalculates the visit class. Without limits from the server, the doctor chooses it.
    const isClassAutomatic = isSettingOn(form.settings().followupClass?.value) && isClassDerived(form.record)
    if (isClassAutomatic && kind.classedBy?.some((key) => key in data)) kind.afterConversion?.(form)
    return count
  }

  return {
    visits,
    isLoading,
    kinds: visitKinds,
    getLatestVisit,
    selectedVisit,
    selectVisit,
    items: importableItems,
    selectableKeys,
    selectedKeys,
    loadVisits,
    importSelected,
  }
}
