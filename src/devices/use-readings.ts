/** How a page gets what the devices measure. */
import { onScopeDispose } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { isTopPage, usePage } from '@/navigation/page'
import { platform } from '@/platform'
import { devicesByType } from './kinds'
import { copd } from './spirometer/driver'
import type { MeasurementTimes } from './times'
import type { ConnectableType, CopdLungFunctionRecord, DeviceReading, ReadingType } from './types'

/** While the page is in front, these devices are looked for without long pauses. */
export function useDevicePage(devTypes: readonly ConnectableType[]): void {
  const setActive = (active: boolean) => {
    for (const devType of devTypes) devicesByType[devType].reconnect.setPageActive(active)
  }
  const page = usePage({ show: () => setActive(true), hide: () => setActive(false) })
  // The page may be in front already when the part of it that needs devices appears.
  if (isTopPage(page)) setActive(true)
  onScopeDispose(() => setActive(false))
}

/** Whom a page is about, where it says so. */
interface About {
  /** The ID number, empty as long as nobody is named. */
  resident(): string
  /** Since when the page is about this resident and not another, in ms; 0 when it always was. */
  since(): number
}

const NOBODY: About = { resident: () => '', since: () => 0 }

/**
 * The page that has last stopped taking readings, and since when nobody but its resident had been in front. Before the
 * start there may have been one, too.
 */
let left = { page: 0, resident: '', since: 0, at: Date.now() }

/** Whether something was surely measured on this page's resident. */
function useTurn(about: About) {
  let isShown = true
  let shownAt = Date.now()
  let before = left

  /** Many doctors begin to measure and open the form then. What begins earlier may be the resident before. */
  function residentSince(): number {
    // Pages of different kinds are filled in for one resident, one after the other.
    const goesOn = before.page === page.key || isSameIdNumber(before.resident, about.resident())
    return Math.max(goesOn ? before.since : before.at, about.since())
  }

  function leave(): void {
    if (isShown) left = { page: page.key, resident: about.resident(), since: residentSince(), at: Date.now() }
    isShown = false
  }

  const page = usePage({
    show() {
      isShown = true
      shownAt = Date.now()
      before = left
    },
    hide: leave,
  })
  onScopeDispose(leave)
  return {
    page,
    isOurs: ({ startedAt, measuredAt }: MeasurementTimes) =>
      startedAt > 0 && startedAt >= residentSince() && measuredAt >= shownAt,
  }
}

/**
 * Looks for the devices like `useDevicePage`, and hands over what arrives while the page is in front. `isOurs` says
 * that it was surely measured on this page's resident. Anything else may be somebody else's, and the doctor decides.
 */
export function useReadings<Type extends ReadingType>(
  devTypes: readonly Type[],
  take: (reading: DeviceReading<Type>, isOurs: boolean) => void,
  about = NOBODY,
): void {
  useDevicePage(devTypes)
  const { page, isOurs } = useTurn(about)
  onScopeDispose(
    platform.events.on('getBleValue', ({ data }) => {
      if (isTopPage(page) && devTypes.some((wanted) => wanted === data.devType))
        take(data as DeviceReading<Type>, isOurs(data))
    }),
  )
}

/** Nobody breathes out for longer. */
const LONGEST_TEST_MS = 20_000

/**
 * The same for the spirometer: hands over each test of the lungs that is made while the page is in front. Vital signs,
 * and what the spirometer had stored, wait in its panel until the doctor applies them.
 */
export function useLungTests(
  take: (record: CopdLungFunctionRecord, isOurs: boolean) => void,
  about: About,
): void {
  useDevicePage(['COPD-RESP'])
  const { page, isOurs } = useTurn(about)
  onScopeDispose(
    platform.events.on('copdRecord', (record) => {
      const { isNewTest, timestamp: measuredAt } = record
      if (isNewTest && isTopPage(page))
        take(record, isOurs({ measuredAt, startedAt: measuredAt - LONGEST_TEST_MS }))
    }),
  )
  // It would stay awake as long as it is connected.
  onScopeDispose(copd.disconnect)
}
