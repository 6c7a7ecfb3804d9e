/** Popups in which something is written: it counts only once it is confirmed there, and isn't lost without a question. */
import { inject, nextTick, type Ref, shallowReactive, watch } from 'vue'
import { formSnapshotGuard } from '@/common/change-signature'
import { stackedPageKey } from '@/navigation/page'
import { guardPopup } from '@/navigation/unsaved-changes'
import { type ConfirmOptions, type OpenPage, platform } from '@/platform'

export interface PopupForm {
  /** Tells the popups of a page apart. */
  name: string
  /** All that is written in it. */
  read(): unknown
  /** What the doctor is asked before that is lost. */
  question: ConfirmOptions
  /** Opens the popup with what was read from it before the device closed the application. */
  reopen?(written: unknown): void
}

/** By page and name: the popup may not be drawn yet. */
const left = shallowReactive(new Map<string, unknown>())
const placeOf = ({ key }: Pick<OpenPage, 'key'>, name: string) => `${key} ${name}`

/** Once the record below is there. */
export function reopenPopups(page: OpenPage, written: Readonly<Record<string, unknown>>): void {
  for (const [name, content] of Object.entries(written)) left.set(placeOf(page, name), content)
}

/** Answers the doctor's own way out of a popup, which asks first. It is false when they go on writing. */
export function usePopupGuard(writing: PopupForm | undefined, shown: Ref<boolean>, close: () => void) {
  const snapshot = formSnapshotGuard(() => writing?.read())
  let isReopened = false
  const hasUnsavedChanges = () => shown.value && (isReopened || snapshot.hasUnsavedChanges())

  async function leave(): Promise<boolean> {
    const question = writing &&
      hasUnsavedChanges() && { cancel: '继续编辑', destroys: true, ...writing.question }
    if (question && !(await platform.feedback.ask(question))) return false
    // While it slides away, its buttons pass under the finger.
    if (shown.value) close()
    if (question) platform.events.emit('app:givenUp')
    return true
  }

  const page = inject(stackedPageKey, undefined)
  if (!writing || !page) return leave

  const { name, read, reopen } = writing
  watch(
    shown,
    (isShown, _, onCleanup) => {
      isReopened = false
      snapshot.captureSnapshot()
      if (isShown) onCleanup(guardPopup(page, { name, read, hasUnsavedChanges, leave }))
    },
    { flush: 'sync' },
  )
  const place = placeOf(page, name)
  watch(
    () => left.get(place),
    async (written) => {
      if (written === undefined) return
      left.delete(place)
      // Whoever opens it may be about to be drawn, too.
      await nextTick()
      reopen?.(written)
      isReopened = true
    },
    { immediate: true },
  )
  return leave
}
