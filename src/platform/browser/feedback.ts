/** What the application says and asks. This is the state; `src/app/FeedbackHost.vue` shows it above every page. */
import { reactive, shallowRef } from 'vue'
import {
  type ConfirmOptions,
  type Decision,
  type FeedbackService,
  getToastDuration,
  type ToastOptions,
} from '../index'
import { addLayer } from './layers'

interface Waiting {
  title: string
}

type Dialog =
  | { kind: 'question'; question: ConfirmOptions; answer(confirmed: boolean): void }
  | { kind: 'choice'; title: string; items: string[]; answer(position: number): void }
  | { kind: 'decision'; decision: Decision; answer(answer: string): void }

/** Its number tells it from the next one, which may look the same. */
export type OpenDialog = Dialog & { number: number }

export const currentToast = shallowRef<ToastOptions>()
export const loadingMasks = reactive<Waiting[]>([])
/** Shown one at a time, in the order in which they were asked. */
export const dialogs = reactive<OpenDialog[]>([])

let toastTimer: ReturnType<typeof setTimeout> | undefined

function closeToast(): void {
  clearTimeout(toastTimer)
  currentToast.value = undefined
}

/** For the back key: gives the answer that changes nothing. */
function dismissShownDialog(): void {
  const [shown] = dialogs
  if (shown?.kind === 'question') shown.answer(false)
  else if (shown?.kind === 'choice') shown.answer(-1)
  else shown?.answer('cancel')
}

let asked = 0

function openDialog<Answer>(build: (answer: (value: Answer) => void) => Dialog): Promise<Answer> {
  // A message must not cover the choice.
  closeToast()
  return new Promise((resolve) => {
    const dialog = build((value) => {
      const position = dialogs.findIndex((open) => open.answer === dialog.answer)
      if (position < 0) return
      dialogs.splice(position, 1)
      removeLayer()
      resolve(value)
    })
    const removeLayer = addLayer(dismissShownDialog)
    dialogs.push({ ...dialog, number: ++asked })
  })
}

export function createFeedback(): FeedbackService {
  const feedback: FeedbackService = {
    toast(options) {
      closeToast()
      currentToast.value = options
      // Whoever stands around the service sees it end, too.
      toastTimer = setTimeout(() => feedback.closeToast(), getToastDuration(options))
    },
    closeToast,
    shownToast: () => currentToast.value?.text,
    ask: (question) => openDialog((answer) => ({ kind: 'question', question, answer })),
    choose: (items, title = '') => openDialog((answer) => ({ kind: 'choice', items, title, answer })),
    decide: <Answer extends string>(decision: Decision<Answer>) =>
      openDialog<Answer | 'cancel'>((answer) => ({
        kind: 'decision',
        decision,
        answer: (chosen) =>
          answer(decision.options.find((option) => option.answer === chosen)?.answer ?? 'cancel'),
      })),
    wait(title) {
      const box = reactive({ title })
      loadingMasks.push(box)
      const removeLayer = addLayer(() => {})
      return {
        title: (text) => {
          box.title = text
        },
        close() {
          const position = loadingMasks.indexOf(box)
          if (position >= 0) loadingMasks.splice(position, 1)
          removeLayer()
        },
      }
    },
  }
  return feedback
}
