/** Opens, edits and saves a visit of any kind. */
import { computed, onScopeDispose } from 'vue'
import { parseDay } from '@/common/dates'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isSettingOn } from '@/config/settings'
import { autoUpdateValue } from '@/forms/auto-update-value'
import { updateDerivedValues } from '@/forms/carry-over'
import { required, type ValidationRules } from '@/forms/checks'
import { deleteInterruptedFormsOf } from '@/forms/interrupted-forms'
import type { Form, FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import type { ResidentIdentity } from '@/forms/use-resident-change'
import { type FormEdit, useResidentRecord } from '@/forms/use-resident-record'
import { isTopPage, usePage } from '@/navigation/page'
import { navigationState } from '@/navigation/shared-state'
import { $goBack } from '@/navigation/shortcuts'
import { type PageQuery, platform } from '@/platform'
import { UserFacingError } from '@/records/user-facing-errors'
import { useAppStore } from '@/store/app'
import { wasResidentMet } from '../form/codes'
import { fillInUsualNextVisitDate, updateNextVisitDate } from '../form/dates'
import { fillInNewResident, RESIDENT_DETAIL_KEYS } from '../form/resident-fields'
import { getFormDay } from '../history-import/items'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { runStepsAfterSave } from './after-save'
import { deleteDraft, findDraft } from './draft'
import { createBlankVisit, type VisitContext } from './new-visit'
import { findInitialValuesFor, findOriginsOfFindings, type OpenedVisit, openVisit } from './open-visit'
import { getReplacementValues } from './reassigned-visit'
import { type SavedVisit, saveVisit } from './save-visit'
import { useNextSteps } from './use-next-steps'
import { useVisitTabs } from './use-tabs'
import { useVisitHistory } from './use-visit-history'

const MISSED_VISIT_REQUIRED_KEYS = ['residentName', 'certNumId', 'followupDate', 'followupMeth']

/**
 * Builds the rules from the form's present state. For a missed visit, a rule for `height` is
 * dropped while one for `followupDate` stays.
 */
function createVisitRules(kind: VisitKind, form: Form): ValidationRules {
  // The kind's rules are spread last, so its own rule for `certNumId` would replace this default.
  const ruleEntries = Object.entries({ certNumId: required('请先确认个人信息'), ...kind.rules(form) })
  // An outcome counts only if the form shows it.
  const isMissed = !wasResidentMet(form.record) && form.shownKeys().includes('visitEffect')
  return Object.fromEntries(
    ruleEntries.filter(([key]) => !isMissed || MISSED_VISIT_REQUIRED_KEYS.includes(key)),
  )
}

export function useVisitPage(kind: VisitKind) {
  const appStore = useAppStore()
  const recordKind = getVisitRecordKind(kind.name)
  const form = useForm({
    definition: kind.form,
    record: kind.blank,
    settings: () => appStore.setOptions,
    state: { ...kind.state },
  })
  // `recordPage` is declared further down, so it may only be read inside functions that run later.
  // Reading it during setup before that line would throw.
  const rowId = computed((): number | undefined => recordPage.id.value as number | undefined)
  const history = useVisitHistory(kind, form, rowId)
  /** Whether this is the resident's first visit. Saving it creates the special archive. */
  let isFirst = false
  // Set by `openDraftOrVisit` and read by `onReady`, which deletes the draft.
  let isFromDraft = false
  // Hands the result of `saveOpenVisit` on to `onSaved`.
  let lastSavedVisit: SavedVisit | undefined

  /** The visit as it was opened or last saved. */
  const baseline = computed(() => {
    // Until a visit is loaded, empty objects stand in, so readers of `baseline` needn't check for
    // a missing one.
    const { id, read, shown, origins } = recordPage.baseline.value ?? { read: {}, shown: {}, origins: {} }
    return { id, read, record: shown, origins }
  })
  const tabs = useVisitTabs(kind, history, {
    // Asks `recordPage` itself, because the computed `baseline` is an object even while nothing is
    // loaded and would be stored as an empty draft.
    getOpenedVisit: () => recordPage.baseline.value && { ...baseline.value, isFirst },
    captureSnapshot: () => recordPage.captureSnapshot(),
  })

  const getVisitContext = (): VisitContext => ({
    settings: appStore.setOptions,
    signBookData: appStore.signBookData,
    userInfo: appStore.userInfo,
  })

  async function openVisitOrBlank(query: PageQuery): Promise<OpenedVisit> {
    try {
      const openedVisit = await openVisit(kind, query, getVisitContext())
      // A visit that opens with an ID number is marked as copied, one without a number isn't. The
      // blank fallback below carries no mark.
      return { ...openedVisit, isCopied: !!openedVisit.record.certNumId }
    } catch (error) {
      // Opens no empty form, because it would look like the stored visit.
      if (query.type === 'edit') throw error
      console.error('打开随访失败', errorText(error))
      $toast(error instanceof UserFacingError ? error.message : translateError(error))
      // The form may still hold another resident's values.
      const { residentName = '', certNumId = '' } = query
      // After a failed read it is unknown whether earlier visits exist, so this one doesn't count
      // as the first.
      return { record: { ...kind.blank, residentName, certNumId }, isFirst: false }
    }
  }

  async function openDraftOrVisit(query: PageQuery): Promise<OpenedVisit> {
    const draft = await findDraft(recordKind, query)
    isFromDraft = draft !== undefined
    // The visit as opened stays separate from the draft's own values, which go into `begun`. The
    // empty `origins` applies only if the draft has none.
    return draft ? { ...draft.open, begun: { origins: {}, ...draft } } : openVisitOrBlank(query)
  }

  /**
   * Replaces the former resident's values after the visit was reassigned. A new visit has such values only if they were
   * imported.
   */
  async function onReassigned(formerResident: ResidentIdentity): Promise<void> {
    // Remembered because the doctor can change the number again while the lookups below are
    // running.
    const { certNumId } = form.record
    const currentVisit = { id: rowId.value, day: getFormDay(form) }
    // Gives undefined for a visit that isn't stored yet and after a failed read. A blank visit
    // then takes the place of the missing values.
    const findInitialValues = async (idNumber: unknown) => {
      if (currentVisit.id === undefined) return undefined
      return findInitialValuesFor(kind, idNumber, getVisitContext(), currentVisit).catch((error) => {
        console.warn('读取上次随访失败', errorText(error))
        return undefined
      })
    }
    const [formerInitialValues, newInitialValues] = await Promise.all([
      findInitialValues(formerResident.certNumId),
      findInitialValues(certNumId),
    ])
    const hasImportedValues = Object.values(form.origins).some(({ day }) => day)
    // Stops if nothing points to values of the former resident: no initial values were found for
    // them and no origin has a day. Also stops if the number has changed meanwhile, because the
    // values found would belong to the wrong resident.
    if ((!formerInitialValues && !hasImportedValues) || form.record.certNumId !== certNumId) return
    const blankVisit = createBlankVisit(
      kind,
      getVisitContext(),
      { record: {}, origins: {} },
      currentVisit.day,
    )
    const { record, origins } = getReplacementValues(
      kind,
      form,
      formerInitialValues ?? blankVisit,
      newInitialValues ?? blankVisit,
    )
    form.fill(record, origins)
    // Comes after the fill, so that it works with the replaced values.
    updateDerivedValues(form, Object.keys(record))
  }

  // Expects the form to hold the opened record already, since the conversion steps and the next
  // date work on `form`.
  async function onLoaded({ id, isConverted, ...openedVisit }: OpenedVisit): Promise<void> {
    isFirst = openedVisit.isFirst
    if (isConverted) {
      updateDerivedValues(form, Object.keys(form.record))
      kind.afterConversion?.(form)
    }
    // A stored visit keeps its next date. In a new one it can depend on the visit class.
    const shouldPlanNextDateByClass =
      id === undefined && kind.classedBy && isSettingOn(form.settings().isAutoAddVisit)
    // A converted visit of a kind without classes gets the usual date. A new, unconverted one of
    // such a kind gets none here.
    const fillInNextVisitDate = kind.classedBy ? updateNextVisitDate : fillInUsualNextVisitDate
    if (isConverted || shouldPlanNextDateByClass) fillInNextVisitDate(form, undefined)
    await history.loadVisitDates()
  }

  // If `saveVisit` throws, `lastSavedVisit` keeps its former value and no interrupted form is
  // deleted.
  async function saveOpenVisit(edit: FormEdit): Promise<SavedVisit> {
    lastSavedVisit = await saveVisit(kind, form, edit, isFirst)
    const { certNumId, followupDate } = lastSavedVisit.record
    // The record's own date comes first, then the `day` passed in. An undated record that comes
    // with 5 March matches a visit saved for 5 March.
    const isSameDay = (interruptedRecord: FormRecord, day?: string) =>
      (parseDay(interruptedRecord.followupDate) || day) === parseDay(followupDate)
    if (edit.id === undefined && !kind.unscheduled)
      deleteInterruptedFormsOf(recordKind.page, certNumId, isSameDay)
    return lastSavedVisit
  }

  // The callbacks share state and depend on their order: `open` must run before `onReady`, and
  // `save` before `onSaved`.
  const recordPage = useResidentRecord<OpenedVisit>({
    form,
    name: '随访',
    open: openDraftOrVisit,
    onLoaded,
    // Deletes the draft only now. Otherwise it would be lost if the device was switched off while the page was loading.
    onReady: () => isFromDraft && deleteDraft(recordKind, form.record.certNumId),
    // Looks for no draft, unlike `open`. Since the type isn't `edit`, a failed read ends in a
    // blank form with this resident's name and number.
    openFor: (resident) => openVisitOrBlank({ type: 'beginAgain', ...resident }),
    residentChange: {
      residentKeys: RESIDENT_DETAIL_KEYS,
      needsNumber: true,
      findResidentValues: kind.findResidentValues,
      onReassigned,
    },
    // Calling `view` without an id also outdates a pending request, so an earlier visit that is
    // still being read can't replace the form during the save.
    async prepareSave() {
      // Returns to the edited visit, because that is the one to save.
      await history.view()
      return true
    },
    // Built anew at each call, because the outcome and the shown inputs decide which rules apply.
    rules: () => createVisitRules(kind, form),
    showFailures: kind.showFailures && ((failures) => kind.showFailures!(form, failures)),
    save: saveOpenVisit,
    async onSaved() {
      isFirst = lastSavedVisit?.isFirst === true
      if (lastSavedVisit?.unchangedKeys.length) {
        // Values that an earlier visit of that day already had lose their origins. Only findings with an earlier date
        // get theirs back.
        for (const key of lastSavedVisit.unchangedKeys) delete form.origins[key]
        const day = parseDay(lastSavedVisit.record.followupDate)
        // Must follow the loop above, which would otherwise delete the origins found here.
        Object.assign(form.origins, await findOriginsOfFindings(kind, form.record, day))
      }
      deleteDraft(recordKind, form.record.certNumId)
      if (lastSavedVisit) await runStepsAfterSave(kind, form, lastSavedVisit, appStore.userInfo)
      // A save needn't change the ID number, so the watcher in the history can't be relied on to
      // read the dates again.
      await history.loadVisitDates()
      return undefined
    },
    getCurrentValues: history.getEditedValues,
    otherTabsGuard: tabs.draftsGuard,
    unload: tabs.unload,
  })

  async function onSave(): Promise<void> {
    const wasSaved = await recordPage.saveFormData()
    const shouldClose = kind.unscheduled || recordPage.query.mode === 'family'
    // Stays on the page after a failed save, and also while a switch is waiting for the save, so
    // that going back doesn't interfere with it.
    if (wasSaved && shouldClose && !navigationState.pendingSwitchAfterSave) await $goBack()
  }

  const page = usePage()
  // The listener is added at once. What `on` returns is called when the scope ends, which stops
  // the listening.
  onScopeDispose(
    platform.events.on('infoTofamilySign', ({ certNumId }) => {
      // Another visit page lower in the stack may be listening too, and must not take over a
      // resident meant for the top one.
      if (isTopPage(page)) void fillInNewResident(form, certNumId)
    }),
  )

  // An empty class gives undefined as well, just like a kind without classes or a setting that is
  // off.
  const getClassForNextDate = () =>
    kind.classedBy && isSettingOn(form.settings().isAutoAddVisit)
      ? form.record.followupClass || undefined
      : undefined
  autoUpdateValue(form, 'nextFlupDate', {
    from: getClassForNextDate,
    propose: () => updateNextVisitDate(form, undefined),
    within: () => form.record.followupDate,
  })

  return {
    kind,
    form,
    root: recordPage.root,
    baseline,
    history,
    query: recordPage.query,
    loading: recordPage.loading,
    saving: recordPage.saving,
    isEditing: recordPage.isStored,
    save: onSave,
    /** Returns whether the visit was saved. Never closes the page. */
    saveFormData: recordPage.saveFormData,
    // Pending inputs are settled first, because the draft is stored from the form as it stands. If
    // the doctor cancels, this tab stays open.
    async switchTab(address: string) {
      if (await recordPage.settleInputs()) await tabs.switchTab(address)
    },
    ...useNextSteps(kind, form, rowId, recordPage),
  }
}
