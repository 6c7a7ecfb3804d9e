/** Protects what the doctor enters in a popup until it is confirmed there: closing the popup asks first. */
import { inject, nextTick, type Ref, shallowReactive, watch } from 'vue'
import { formSnapshotGuard } from '@/common/change-signature'
import { stackedPageKey } from '@/navigation/page'
import { guardPopup } from '@/navigation/unsaved-changes'
import { type ConfirmOptions, type OpenPage, platform } from '@/platform'

export interface PopupForm {
  /** Identifies the popup on its page. */
  name: string
  /** Returns everything that is entered in the popup. */
  read(): unknown
  /** Asks the doctor before unconfirmed content is lost. */
  question: ConfirmOptions
  /** Opens the popup with content from `read` that was stored when the application was closed. */
  reopen?(content: unknown): void
}

/** Content by page and popup name. It waits here because the popup may not be mounted yet. */
const contentsToReopen = shallowReactive(new Map<string, unknown>())
const getPopupKey = ({ key }: Pick<OpenPage, 'key'>, name: string) => `${key} ${name}`

/** Call this once the page's record is loaded. */
export function reopenPopups(page: OpenPage, contents: Readonly<Record<string, unknown>>): void {
  for (const [name, content] of Object.entries(contents))
    contentsToReopen.set(getPopupKey(page, name), content)
}

/**
 * Returns the function that closes the popup for the doctor. It asks first if content would be lost, and returns false
 * if the doctor continues editing.
 */
export function usePopupGuard(form: PopupForm | undefined, isOpen: Ref<boolean>, close: () => void) {
  const snapshot = formSnapshotGuard(() => form?.read())
  let isReopened = false
  const hasUnsavedChanges = () => isOpen.value && (isReopened || snapshot.hasUnsavedChanges())

  async function leave(): Promise<boolean> {
    const question = form && hasUnsavedChanges() && { cancel: '继续编辑', destroys: true, ...form.question }
    if (question && !(await platform.feedback.ask(question))) return false
    // A second tap can arrive while the popup slides away.
    if (isOpen.value) close()
    if (question) platform.events.emit('app:givenUp')
    return true
  }

  const page = inject(stackedPageKey, undefined)
  if (!form || !page) return leave

  const { name, read, reopen } = form
  watch(
    isOpen,
    (isShown, _, onCleanup) => {
      isReopened = false
      snapshot.captureSnapshot()
      if (isShown) onCleanup(guardPopup(page, { name, read, hasUnsavedChanges, leave }))
    },
    { flush: 'sync' },
  )
  const popupKey = getPopupKey(page, name)
  watch(
    () => contentsToReopen.get(popupKey),
    async (content) => {
      if (content === undefined) return
      contentsToReopen.delete(popupKey)
      // Waits until the popup is mounted.
      await nextTick()
      reopen?.(content)
      isReopened = true
    },
    { immediate: true },
  )
  return leave
}
