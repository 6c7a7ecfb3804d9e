/** Buttons that lead from an open visit to its special archive, to a visit of another kind, or to a new visit. */
import type { Ref } from 'vue'
import { errorText } from '@/common/errors'
import { withLoadingMask } from '@/common/loading-mask'
import { $toast } from '@/common/toast'
import { REPLACES_SENT_ARCHIVE_MESSAGE } from '@/database/special-archives'
import type { Form, FormRecord } from '@/forms/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { useAppStore } from '@/store/app'
import { askForConversionKind, getConversionKinds } from '../choose-conversion-kind'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { hasSentSpecialArchive, saveSpecialArchiveFromVisit } from './special-archive'

interface PageActions {
  /**
   * Completes inputs whose text is still being looked up, and checks whether the visit belongs to the entered resident.
   * Returns false if the doctor cancels or has to correct an input.
   */
  settleInputs: () => Promise<boolean>
  /** Returns the record as a save would store it. */
  getRecordToSave: () => FormRecord
  /** Replaces this page by another one, after asking about unsaved changes. */
  leave: (exit: () => void) => Promise<void>
}

export function useNextSteps(
  kind: VisitKind,
  form: Form,
  rowId: Ref<number | undefined>,
  { settleInputs, getRecordToSave, leave }: PageActions,
) {
  const appStore = useAppStore()
  const { page, type } = getVisitRecordKind(kind.name)
  const { archive } = kind
  const getCertNumId = () => String(form.record.certNumId ?? '')

  const createSpecialArchive =
    archive &&
    (async () => {
      if (!(await settleInputs())) return
      if (!getCertNumId()) return $toast('请先确认个人信息')
      try {
        // Blocks the page, so that the doctor can't select another resident meanwhile.
        await withLoadingMask('正在生成专档…', () =>
          saveSpecialArchiveFromVisit(archive, form.record, appStore.userInfo),
        )
        $toast(
          hasSentSpecialArchive(archive, form.record)
            ? `已生成专档\n${REPLACES_SENT_ARCHIVE_MESSAGE}`
            : '已生成专档',
        )
      } catch (error) {
        console.error('生成专档失败', errorText(error))
        $toast('生成专档失败')
      }
    })

  /** Opens the page of another kind with the values of this visit. */
  async function switchFormData(): Promise<void> {
    if (!(await settleInputs())) return
    const targetKind = await askForConversionKind(kind.name, getCertNumId(), kind.noConversionMessage ?? '')
    if (!targetKind) return
    const openTargetPage = () => {
      const record = kind.prepareForConversion?.(getRecordToSave()) ?? getRecordToSave()
      const recordWithType = { ...record, ...(type !== undefined && { type: String(type) }) }
      const conversionSource = { kind: kind.name, origins: { ...form.origins } }
      void $goLevel2(targetKind.page, getCertNumId(), 'redirectTo', {
        mode: 'info',
        type: 'switch',
        data: recordWithType,
        ...conversionSource,
      })
    }
    void leave(openTargetPage)
  }

  async function openNewVisit(): Promise<void> {
    if (!(await settleInputs())) return
    const { residentName } = form.record
    const newVisitParams = kind.unscheduled
      ? { residentName, certNumId: getCertNumId() }
      : { id: rowId.value }
    void leave(
      () =>
        void $goLevel2(page, getCertNumId(), 'redirectTo', {
          mode: 'info',
          type: 'create',
          ...newVisitParams,
        }),
    )
  }

  return {
    createSpecialArchive,
    openNewVisit,
    switchFormData:
      kind.noConversionMessage && getConversionKinds(kind.name).length ? switchFormData : undefined,
  }
}
