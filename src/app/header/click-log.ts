/** The latest menu clicks and what came of them, so that a click that led nowhere can be found afterwards. */
import { formatTimeOfDay } from '@/common/dates'
import { createRingBuffer } from '@/common/ring'
import { exposeToConsole } from '@/logging/debug-hooks'
import { fileLogger } from '@/logging/file-logger'
import { getCurrentPagePath, getPageStack } from '@/navigation/page-stack'
import type { MenuEntry } from '@/store/menu'

const NAV_CLICK_TAG = 'NAV-CLICK'
const NAV_CLICK_RING_MAX = 24

type Outcome =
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
  stage: 'click' | 'result' | 'no-result'
  t: number
  click: number
  page: string
  label?: string
  outcome?: Outcome
  [detail: string]: unknown
}

const navClickRing = createRingBuffer<ClickRecord>(NAV_CLICK_RING_MAX)
let navClickSeq = 0

function remember(
  stage: ClickRecord['stage'],
  click: number,
  details: Pick<ClickRecord, 'label' | 'outcome'> & Record<string, unknown>,
): ClickRecord {
  const record = { stage, t: Date.now(), click, page: getCurrentPagePath(), ...details }
  navClickRing.add(record)
  return record
}

/** One click on its way to exactly one outcome. */
export interface TrackedClick {
  /** Only the first outcome counts. */
  settle(outcome: Outcome, details?: Record<string, unknown>): void
  /** While it runs, the click is not lost, only slow. */
  during<T>(work: Promise<T>): Promise<T>
  /** Called when the header takes clicks again: a click without any outcome by then went nowhere. */
  expire(waitedMs: number): void
}

export function beginNavClickLog(
  source: 'menu' | 'back',
  entry: MenuEntry | undefined,
  navigating: boolean,
): TrackedClick {
  const click = ++navClickSeq
  let settled = false
  let inFlight = false
  const begun = remember('click', click, {
    source,
    label: entry?.name1 || entry?.name || '',
    routeKey: entry?.routeKey ?? '',
    depth: getPageStack().depth,
    navigating,
  })
  fileLogger.warn(NAV_CLICK_TAG, '点击菜单', begun)

  return {
    settle(outcome, details) {
      if (settled) return
      settled = true
      fileLogger.warn(NAV_CLICK_TAG, '点击结果', remember('result', click, { outcome, ...details }))
    },
    async during(work) {
      inFlight = true
      try {
        return await work
      } finally {
        inFlight = false
      }
    },
    expire(waitedMs) {
      if (settled || inFlight) return
      const text = '菜单点击后没有任何结果（点击已到达脚本层，但没有从任何出口离开）'
      fileLogger.error(NAV_CLICK_TAG, text, remember('no-result', click, { waitedMs }))
    },
  }
}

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
