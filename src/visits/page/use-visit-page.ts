/** The page of one visit, whatever its kind: open, look back, save, and go on from there. */
import { computed, onScopeDispose } from 'vue'
import { parseDay } from '@/common/dates'
import { errorText, translateError } from '@/common/errors'
import { $toast } from '@/common/toast'
import { isSettingOn } from '@/config/settings'
import { required, type ValidationRules } from '@/forms/checks'
import { autoUpdateValue } from '@/forms/follow-value'
import { deleteInterruptedFormsOf } from '@/forms/interrupted'
import { updateDerivedValues } from '@/forms/natures'
import type { Form, FormRecord } from '@/forms/types'
import { useForm } from '@/forms/use-form'
import type { ResidentIdentity } from '@/forms/use-resident-change'
import { type FormEdit, useResidentRecord } from '@/forms/use-resident-record'
import { isTopPage, usePage } from '@/navigation/page'
import { navigationState } from '@/navigation/shared-state'
import { $goBack } from '@/navigation/shortcuts'
import { type PageQuery, platform } from '@/platform'
import { UserFacingError } from '@/records/refusal'
import { useAppStore } from '@/store/app'
import { wasResidentMet } from '../form/codes'
import { proposeNextDate, updateNextDate } from '../form/dates'
import { fillInNewResident, PERSON_KEYS } from '../form/resident-fields'
import { getFormDay } from '../history-import/items'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { runStepsAfterSave } from './after-save'
import { deleteDraft, findDraft } from './draft'
import { replaceCarriedOverValues } from './moved-visit'
import { createBlankVisit, type VisitContext } from './new-visit'
import { findInitialValuesFor, findOlderFindings, type OpenedVisit, openVisit } from './open-visit'
import { type SavedVisit, saveVisit } from './save-visit'
import { useNextSteps } from './use-next-steps'
import { useTabs } from './use-tabs'
import { useVisitHistory } from './use-visit-history'

const ASKED_WITHOUT_VISIT = ['residentName', 'certNumId', 'followupDate', 'followupMeth']

function rulesOf(kind: VisitKind, form: Form): ValidationRules {
  const rules = Object.entries({ certNumId: required('请先确认个人信息'), ...kind.rules(form) })
  // An outcome that the form doesn't show decides nothing.
  const isMissed = !wasResidentMet(form.record) && form.shownKeys().includes('visitEffect')
  return Object.fromEntries(rules.filter(([key]) => !isMissed || ASKED_WITHOUT_VISIT.includes(key)))
}

export function useVisitPage(kind: VisitKind) {
  const app = useAppStore()
  const source = getVisitRecordKind(kind.name)
  const form = useForm({
    definition: kind.form,
    record: kind.blank,
    settings: () => app.setOptions,
    state: { ...kind.state },
  })
  const openId = computed((): number | undefined => visit.id.value as number | undefined)
  const history = useVisitHistory(kind, form, openId)
  /** Whose save opens the special archive. */
  let isFirst = false
  let isFromDraft = false
  let saved: SavedVisit | undefined

  /** The visit as it was opened or last saved. */
  const open = computed(() => {
    const { id, read, shown, origins } = visit.baseline.value ?? { read: {}, shown: {}, origins: {} }
    return { id, read, record: shown, origins }
  })
  const tabs = useTabs(kind, history, {
    open: () => visit.baseline.value && { ...open.value, isFirst },
    captureSnapshot: () => visit.captureSnapshot(),
  })

  const surroundings = (): VisitContext => ({
    settings: app.setOptions,
    signBookData: app.signBookData,
    userInfo: app.userInfo,
  })

  async function read(query: PageQuery): Promise<OpenedVisit> {
    try {
      const found = await openVisit(kind, query, surroundings())
      return { ...found, isCopied: !!found.record.certNumId }
    } catch (error) {
      // An empty form would pass for the visit.
      if (query.type === 'edit') throw error
      console.error('打开随访失败', errorText(error))
      $toast(error instanceof UserFacingError ? error.message : translateError(error))
      // Whatever the form held before belongs to somebody else.
      const { residentName = '', certNumId = '' } = query
      return { record: { ...kind.blank, residentName, certNumId }, isFirst: false }
    }
  }

  async function begin(query: PageQuery): Promise<OpenedVisit> {
    const draft = await findDraft(source, query)
    isFromDraft = draft !== undefined
    return draft ? { ...draft.open, begun: { origins: {}, ...draft } } : read(query)
  }

  /** The former resident's weight, habits and drugs are nobody else's. Into a new visit they came by an import alone. */
  async function moved(former: ResidentIdentity): Promise<void> {
    const { certNumId } = form.record
    const visit = { id: openId.value, day: getFormDay(form) }
    const beginning = async (resident: unknown) => {
      if (visit.id === undefined) return undefined
      return findInitialValuesFor(kind, resident, surroundings(), visit).catch((error) => {
        console.warn('读取上次随访失败', errorText(error))
        return undefined
      })
    }
    const [his, hers] = await Promise.all([beginning(former.certNumId), beginning(certNumId)])
    const isImported = Object.values(form.origins).some(({ day }) => day)
    if ((!his && !isImported) || form.record.certNumId !== certNumId) return
    const first = createBlankVisit(kind, surroundings(), { record: {}, origins: {} }, visit.day)
    const { record, origins } = replaceCarriedOverValues(kind, form, his ?? first, hers ?? first)
    form.fill(record, origins)
    updateDerivedValues(form, Object.keys(record))
  }

  async function plan({ id, isConverted, ...found }: OpenedVisit): Promise<void> {
    isFirst = found.isFirst
    if (isConverted) {
      updateDerivedValues(form, Object.keys(form.record))
      kind.afterConversion?.(form)
    }
    // A stored visit keeps its next date; that of a new one can depend on its class.
    const isPlanned = id === undefined && kind.classedBy && isSettingOn(form.settings().isAutoAddVisit)
    const renew = kind.classedBy ? updateNextDate : proposeNextDate
    if (isConverted || isPlanned) renew(form, undefined)
    await history.read()
  }

  async function save(edit: FormEdit): Promise<SavedVisit> {
    saved = await saveVisit(kind, form, edit, isFirst)
    const { certNumId, followupDate } = saved.record
    const isSameDay = (begun: FormRecord, day?: string) =>
      (parseDay(begun.followupDate) || day) === parseDay(followupDate)
    if (edit.id === undefined && !kind.unscheduled)
      deleteInterruptedFormsOf(source.page, certNumId, isSameDay)
    return saved
  }

  const visit = useResidentRecord<OpenedVisit>({
    form,
    name: '随访',
    open: begin,
    onLoaded: plan,
    // A device that goes off meanwhile has cost nothing.
    onReady: () => isFromDraft && deleteDraft(source, form.record.certNumId),
    openFor: (person) => read({ type: 'beginAgain', ...person }),
    residentChange: {
      residentKeys: PERSON_KEYS,
      needsNumber: true,
      findResidentValues: kind.knownOf,
      onReassigned: moved,
    },
    async prepareSave() {
      // Who leaves while looking back wants to keep what was being written.
      await history.view()
      return true
    },
    rules: () => rulesOf(kind, form),
    showFailures: kind.tellFailures && ((failures) => kind.tellFailures!(form, failures)),
    save,
    async onSaved() {
      isFirst = saved?.isFirst === true
      if (saved?.theirs.length) {
        // What the visit of that day had already is as new as that, but for old findings.
        for (const key of saved.theirs) delete form.origins[key]
        const day = parseDay(saved.record.followupDate)
        Object.assign(form.origins, await findOlderFindings(kind, form.record, day))
      }
      deleteDraft(source, form.record.certNumId)
      if (saved) await runStepsAfterSave(kind, form, saved, app.userInfo)
      await history.read()
      return undefined
    },
    getCurrentValues: history.draft,
    otherTabsGuard: tabs.beside,
    unload: tabs.unload,
  })

  async function saveAndGoOn(): Promise<void> {
    const isStored = await visit.saveFormData()
    const isDone = kind.unscheduled || visit.query.mode === 'family'
    if (isStored && isDone && !navigationState.pendingSwitchAfterSave) await $goBack()
  }

  const page = usePage()
  onScopeDispose(
    platform.events.on('infoTofamilySign', ({ certNumId }) => {
      if (isTopPage(page)) void fillInNewResident(form, certNumId)
    }),
  )

  const planningClass = () =>
    kind.classedBy && isSettingOn(form.settings().isAutoAddVisit)
      ? form.record.followupClass || undefined
      : undefined
  autoUpdateValue(form, 'nextFlupDate', {
    from: planningClass,
    propose: () => updateNextDate(form, undefined),
    within: () => form.record.followupDate,
  })

  return {
    kind,
    form,
    root: visit.root,
    open,
    history,
    query: visit.query,
    loading: visit.loading,
    saving: visit.saving,
    isEditing: visit.isStored,
    save: saveAndGoOn,
    /** Answers whether the visit is stored, and stays on the page in any case. */
    saveFormData: visit.saveFormData,
    async goBeside(address: string) {
      if (await visit.settleInputs()) await tabs.goBeside(address)
    },
    ...useNextSteps(kind, form, openId, visit),
  }
}
