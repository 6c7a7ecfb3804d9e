/** Where a doctor goes from an open visit: to its special archive, to a visit of another kind, to the next one. */
import type { Ref } from 'vue'
import { errorText } from '@/common/errors'
import { $toast } from '@/common/toast'
import { withLoadingMask } from '@/common/waiting'
import { REPLACES_SENT_ARCHIVE_MESSAGE } from '@/database/special-archives'
import type { Form, FormRecord } from '@/forms/types'
import { $goLevel2 } from '@/navigation/shortcuts'
import { useAppStore } from '@/store/app'
import { askForOtherKind, getOtherVisitKinds } from '../choose-other-kind'
import { getVisitRecordKind, type VisitKind } from '../kind'
import { hasSentSpecialArchive, saveSpecialArchiveFromVisit } from './special-archive'

interface OpenPage {
  /** Answers whether it is certain whose visit this is. */
  settleInputs: () => Promise<boolean>
  /** What a save stores of the form. */
  getRecordToSave: () => FormRecord
  /** Goes to a page that takes the place of this one. */
  leave: (exit: () => void) => Promise<void>
}

export function useNextSteps(
  kind: VisitKind,
  form: Form,
  openId: Ref<number | undefined>,
  { settleInputs, getRecordToSave, leave }: OpenPage,
) {
  const app = useAppStore()
  const { page, type } = getVisitRecordKind(kind.name)
  const { archive } = kind
  const certNumId = () => String(form.record.certNumId ?? '')

  const createArchive =
    archive &&
    (async () => {
      if (!(await settleInputs())) return
      if (!certNumId()) return $toast('请先确认个人信息')
      try {
        // Another resident could be named meanwhile, and get into this one's archive.
        await withLoadingMask('正在生成专档…', () =>
          saveSpecialArchiveFromVisit(archive, form.record, app.userInfo),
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

  /** Hands the form to the page of another kind, which makes a visit of its own from it. */
  async function switchFormData(): Promise<void> {
    if (!(await settleInputs())) return
    const chosen = await askForOtherKind(kind.name, certNumId(), kind.turnsIntoNothing ?? '')
    if (!chosen) return
    const goOn = () => {
      const record = kind.handsOver?.(getRecordToSave()) ?? getRecordToSave()
      const data = { ...record, ...(type !== undefined && { type: String(type) }) }
      const from = { kind: kind.name, origins: { ...form.origins } }
      void $goLevel2(chosen.page, certNumId(), 'redirectTo', { mode: 'info', type: 'switch', data, ...from })
    }
    void leave(goOn)
  }

  async function newVisit(): Promise<void> {
    if (!(await settleInputs())) return
    const { residentName } = form.record
    const from = kind.unscheduled ? { residentName, certNumId: certNumId() } : { id: openId.value }
    void leave(
      () => void $goLevel2(page, certNumId(), 'redirectTo', { mode: 'info', type: 'create', ...from }),
    )
  }

  return {
    createArchive,
    newVisit,
    switchFormData:
      kind.turnsIntoNothing && getOtherVisitKinds(kind.name).length ? switchFormData : undefined,
  }
}
