/** Logs the latest clicks in the header with their outcomes, to find clicks that had no effect. */
import { formatTimeOfDay } from '@/common/dates'
import { createRingBuffer } from '@/common/ring-buffer'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { getCurrentPagePath, getPageStack } from '@/navigation/page-stack'
import type { MenuEntry } from '@/store/menu'

const NAV_CLICK_TAG = 'NAV-CLICK'
/**
 * A click with an outcome takes two records, so 24 records cover about the latest twelve clicks.
 */
const NAV_CLICK_RING_MAX = 24

type ClickOutcome =
  | 'debounced'
  | 'overtaken'
  | 'confirm-popup'
  | 'navigated'
  | 'already-here'
  | 'no-route'
  | 'precheck-timeout'
  | 'no-url'
  | 'error'
  | 'back'
  | 'back-error'

interface ClickRecord {
  /**
   * A `no-result` isn't final: a `result` of the same click can still follow if its outcome comes
   * late.
   */
  stage: 'click' | 'result' | 'no-result'
  t: number
  /**
   * The same number in all records of a click, which tells overlapping clicks apart.
   */
  click: number
  page: string
  label?: string
  outcome?: ClickOutcome
  [detail: string]: unknown
}

const navClickRing = createRingBuffer<ClickRecord>(NAV_CLICK_RING_MAX)
/**
 * Increased before use, so the first click is number 1. Counting starts again when the script is
 * reloaded.
 */
let navClickSeq = 0

function addClickRecord(
  stage: ClickRecord['stage'],
  click: number,
  details: Pick<ClickRecord, 'label' | 'outcome'> & Record<string, unknown>,
): ClickRecord {
  // `details` come last, so a detail with the name of a standard field would replace it.
  const record = { stage, t: Date.now(), click, page: getCurrentPagePath(), ...details }
  navClickRing.add(record)
  return record
}

export interface TrackedClick {
  /** Logs the outcome. Only the first call counts. */
  settle(outcome: ClickOutcome, details?: Record<string, unknown>): void
  /** Waits for `work`. Meanwhile, `expire` doesn't report the click. */
  during<T>(work: Promise<T>): Promise<T>
  /** Called when the header accepts the next click. Logs an error if this click has had no effect. */
  expire(waitedMs: number): void
}

/**
 * Call it once at the start of a click. The returned functions share that click's number and
 * state, so several clicks can be open at once.
 */
export function beginNavClickLog(
  source: 'menu' | 'back',
  entry: MenuEntry | undefined,
  navigating: boolean,
): TrackedClick {
  const clickNumber = ++navClickSeq
  let hasOutcome = false
  let isWorkRunning = false
  const clickRecord = addClickRecord('click', clickNumber, {
    source,
    label: entry?.name1 || entry?.name || '',
    routeKey: entry?.routeKey ?? '',
    depth: getPageStack().depth,
    navigating,
  })
  fileLogger.warn(NAV_CLICK_TAG, '点击菜单', clickRecord)

  return {
    settle(outcome, details) {
      // If a click has settled as `precheck-timeout`, for example, a later `navigated` is dropped.
      if (hasOutcome) return
      hasOutcome = true
      fileLogger.warn(
        NAV_CLICK_TAG,
        '点击结果',
        addClickRecord('result', clickNumber, { outcome, ...details }),
      )
    },
    async during(work) {
      isWorkRunning = true
      // Failed work also ends the waiting, and its error goes on to the caller. Otherwise `expire`
      // would stay silent about this click for good.
      try {
        return await work
      } finally {
        isWorkRunning = false
      }
    },
    expire(waitedMs) {
      // Leaves `hasOutcome` unchanged, so a late outcome is still logged.
      if (hasOutcome || isWorkRunning) return
      const text = '菜单点击后没有任何结果（点击已到达脚本层，但没有从任何出口离开）'
      fileLogger.error(NAV_CLICK_TAG, text, addClickRecord('no-result', clickNumber, { waitedMs }))
    },
  }
}

// In the text form, a `click` line shows the label and a `result` line shows the outcome.
exposeToConsole({
  __navDiag: () => navClickRing.last(),
  __navDiagText: () =>
    navClickRing
      .last()
      .map(
        ({ t, click, stage, outcome, label, page }) =>
          `${formatTimeOfDay(t)} #${click} ${stage} ${outcome ?? label ?? ''} ${page}`,
      )
      .join('\n'),
})
