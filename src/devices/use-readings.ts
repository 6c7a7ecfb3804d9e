/** Passes the readings of measuring devices to pages. */
import { onScopeDispose } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { isTopPage, usePage } from '@/navigation/page'
import { platform } from '@/platform'
import type { MeasurementTimes } from './measurement-times'
import { copd } from './spirometer/driver'
import { devicesByType } from './supported-devices'
import type { ConnectableDeviceType, CopdLungFunctionRecord, DeviceReading, ReadingType } from './types'

/** Searches for these devices more often while the page is on top. */
export function useDeviceSearch(devTypes: readonly ConnectableDeviceType[]): void {
  const setPageActive = (active: boolean) => {
    for (const devType of devTypes) devicesByType[devType].reconnector.setPageActive(active)
  }
  const page = usePage({ show: () => setPageActive(true), hide: () => setPageActive(false) })
  // The page may already be on top when a component that needs devices appears.
  if (isTopPage(page)) setPageActive(true)
  onScopeDispose(() => setPageActive(false))
}

/** The resident whom a page is about, if any. */
interface PageResident {
  /** The ID number, empty if no resident is selected. */
  resident(): string
  /** Since when the page has been about this resident, in ms. 0 if it has always been. */
  since(): number
}

const NO_RESIDENT: PageResident = { resident: () => '', since: () => 0 }

/**
 * The page that last stopped receiving readings, and when that was (`at`). From the time `since` on, only its resident
 * can have been measured. At first, `at` is the start of the application, because an earlier measurement may belong to
 * anybody.
 */
let lastLeftPage = { page: 0, resident: '', since: 0, at: Date.now() }

/** Returns a function that checks whether a measurement was certainly made on the page's resident. */
function useResidentCheck(pageResident: PageResident) {
  let isPageShown = true
  let pageShownAt = Date.now()
  let previousPage = lastLeftPage

  /**
   * Returns the time from which only the page's resident can have been measured. The time between two pages counts for
   * the second one, because doctors often start to measure before they open the form.
   */
  function getEarliestCertainStart(): number {
    // The doctor may fill in several pages for one resident, one after the other.
    const isSameResident =
      previousPage.page === page.key || isSameIdNumber(previousPage.resident, pageResident.resident())
    return Math.max(isSameResident ? previousPage.since : previousPage.at, pageResident.since())
  }

  function onPageLeft(): void {
    if (isPageShown)
      lastLeftPage = {
        page: page.key,
        resident: pageResident.resident(),
        since: getEarliestCertainStart(),
        at: Date.now(),
      }
    isPageShown = false
  }

  const page = usePage({
    show() {
      isPageShown = true
      pageShownAt = Date.now()
      previousPage = lastLeftPage
    },
    hide: onPageLeft,
  })
  onScopeDispose(onPageLeft)
  return {
    page,
    isFromResident: ({ startedAt, measuredAt }: MeasurementTimes) =>
      startedAt > 0 && startedAt >= getEarliestCertainStart() && measuredAt >= pageShownAt,
  }
}

/**
 * Searches for the devices like `useDeviceSearch`, and passes on readings that arrive while the page is on top.
 * `isFromResident` is true if the reading certainly belongs to the page's resident. Otherwise the doctor must decide.
 */
export function useReadings<Type extends ReadingType>(
  devTypes: readonly Type[],
  onReading: (reading: DeviceReading<Type>, isFromResident: boolean) => void,
  pageResident = NO_RESIDENT,
): void {
  useDeviceSearch(devTypes)
  const { page, isFromResident } = useResidentCheck(pageResident)
  onScopeDispose(
    platform.events.on('getBleValue', ({ data }) => {
      if (isTopPage(page) && devTypes.some((wanted) => wanted === data.devType))
        onReading(data as DeviceReading<Type>, isFromResident(data))
    }),
  )
}

const MAX_LUNG_TEST_DURATION_MS = 20_000

/**
 * Like `useReadings`, for new tests of the spirometer. Vital signs and stored tests stay in its panel until the doctor
 * applies them.
 */
export function useLungTests(
  onTest: (record: CopdLungFunctionRecord, isFromResident: boolean) => void,
  pageResident: PageResident,
): void {
  useDeviceSearch(['COPD-RESP'])
  const { page, isFromResident } = useResidentCheck(pageResident)
  onScopeDispose(
    platform.events.on('copdRecord', (record) => {
      const { isNewTest, timestamp: measuredAt } = record
      if (isNewTest && isTopPage(page))
        onTest(record, isFromResident({ measuredAt, startedAt: measuredAt - MAX_LUNG_TEST_DURATION_MS }))
    }),
  )
  // Disconnects the spirometer, because it would otherwise stay switched on.
  onScopeDispose(copd.disconnect)
}
