/** Protects what the doctor has entered in a popup, but not confirmed yet: closing the popup asks first. */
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
  /** What to ask the doctor before unconfirmed content is lost. */
  question: ConfirmOptions
  /** Opens the popup again after a restart, with the content that `read` returned before. */
  reopen?(content: unknown): void
}

/** Stored content by page and popup, kept here until the popup is mounted. */
const contentsToReopen = shallowReactive(new Map<string, unknown>())
const getPopupKey = ({ key }: Pick<OpenPage, 'key'>, name: string) => `${key} ${name}`

/** Reopens popups with stored content. Call this once the page's record is loaded. */
export function reopenPopups(page: OpenPage, contents: Readonly<Record<string, unknown>>): void {
  for (const [name, content] of Object.entries(contents))
    contentsToReopen.set(getPopupKey(page, name), content)
}

/**
 * Returns the function with which the doctor closes the popup. It asks first if content would be lost, and returns false
 * if the doctor continues editing.
 */
export function usePopupGuard(form: PopupForm | undefined, isOpen: Ref<boolean>, close: () => void) {
  const snapshotGuard = formSnapshotGuard(() => form?.read())
  let hasReopenedContent = false
  const hasUnsavedChanges = () => isOpen.value && (hasReopenedContent || snapshotGuard.hasUnsavedChanges())

  async function requestClose(): Promise<boolean> {
    const question = form && hasUnsavedChanges() && { cancel: '继续编辑', destroys: true, ...form.question }
    if (question && !(await platform.feedback.ask(question))) return false
    // A second tap can come while the popup slides away, when it is already closed.
    if (isOpen.value) close()
    if (question) platform.events.emit('app:givenUp')
    return true
  }

  const parentPage = inject(stackedPageKey, undefined)
  if (!form || !parentPage) return requestClose

  const { name, read, reopen } = form
  watch(
    isOpen,
    (isShown, _, onCleanup) => {
      hasReopenedContent = false
      snapshotGuard.captureSnapshot()
      if (isShown) onCleanup(guardPopup(parentPage, { name, read, hasUnsavedChanges, requestClose }))
    },
    { flush: 'sync' },
  )
  const popupKey = getPopupKey(parentPage, name)
  watch(
    () => contentsToReopen.get(popupKey),
    async (content) => {
      if (content === undefined) return
      contentsToReopen.delete(popupKey)
      // Waits until the popup is mounted.
      await nextTick()
      reopen?.(content)
      hasReopenedContent = true
    },
    { immediate: true },
  )
  return requestClose
}
