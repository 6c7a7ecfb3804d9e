/** State of the messages, questions and loading masks. `src/app/FeedbackHost.vue` shows them above every page. */
import { reactive, shallowRef } from 'vue'
import {
  type ConfirmOptions,
  type DecisionQuestion,
  type FeedbackService,
  getToastDuration,
  type ToastOptions,
} from './index'
import { addLayer } from './layers'

interface ShownLoadingMask {
  title: string
}

type Dialog =
  | { kind: 'question'; question: ConfirmOptions; answer(confirmed: boolean): void }
  | { kind: 'choice'; title: string; items: string[]; answer(position: number): void }
  | { kind: 'decision'; decision: DecisionQuestion; answer(answer: string): void }

/** The number distinguishes two dialogs with the same content. */
export type OpenDialog = Dialog & { number: number }

export const currentToast = shallowRef<ToastOptions>()
export const loadingMasks = reactive<ShownLoadingMask[]>([])
/** Only the first dialog is visible. The others wait for it to be answered. */
export const dialogQueue = reactive<OpenDialog[]>([])

let toastTimer: ReturnType<typeof setTimeout> | undefined

function closeToast(): void {
  clearTimeout(toastTimer)
  currentToast.value = undefined
}

/** Cancels the visible dialog when the back key is pressed. */
function dismissShownDialog(): void {
  const [shownDialog] = dialogQueue
  if (shownDialog?.kind === 'question') shownDialog.answer(false)
  else if (shownDialog?.kind === 'choice') shownDialog.answer(-1)
  else shownDialog?.answer('cancel')
}

let lastDialogNumber = 0

function openDialog<Answer>(buildDialog: (answer: (value: Answer) => void) => Dialog): Promise<Answer> {
  // Closes the toast, which could cover the dialog.
  closeToast()
  return new Promise((resolve) => {
    const dialog = buildDialog((value) => {
      const position = dialogQueue.findIndex((queuedDialog) => queuedDialog.answer === dialog.answer)
      if (position < 0) return
      dialogQueue.splice(position, 1)
      removeLayer()
      resolve(value)
    })
    const removeLayer = addLayer(dismissShownDialog)
    dialogQueue.push({ ...dialog, number: ++lastDialogNumber })
  })
}

export function createFeedback(): FeedbackService {
  const feedback: FeedbackService = {
    toast(options) {
      closeToast()
      currentToast.value = options
      // Calls the service's method instead of the local function, so that wrappers of the method notice the end, too.
      toastTimer = setTimeout(() => feedback.closeToast(), getToastDuration(options))
    },
    closeToast,
    shownToast: () => currentToast.value?.text,
    ask: (question) => openDialog((answer) => ({ kind: 'question', question, answer })),
    choose: (items, title = '') => openDialog((answer) => ({ kind: 'choice', items, title, answer })),
    decide: <Answer extends string>(decision: DecisionQuestion<Answer>) =>
      openDialog<Answer | 'cancel'>((answer) => ({
        kind: 'decision',
        decision,
        answer: (chosenAnswer) =>
          answer(decision.options.find((option) => option.answer === chosenAnswer)?.answer ?? 'cancel'),
      })),
    wait(title) {
      const loadingMask = reactive({ title })
      loadingMasks.push(loadingMask)
      const removeLayer = addLayer(() => {})
      return {
        title: (text) => {
          loadingMask.title = text
        },
        close() {
          const position = loadingMasks.indexOf(loadingMask)
          if (position >= 0) loadingMasks.splice(position, 1)
          removeLayer()
        },
      }
    },
  }
  return feedback
}
