/** How a page gets what the devices measure. */
import { onScopeDispose, watch } from 'vue'
import { isSameIdNumber } from '@/common/id-card'
import { $toast } from '@/common/toast'
import { usePage } from '@/navigation/page'
import { platform } from '@/platform'
import { kinds } from './kinds'
import { copd } from './spirometer/driver'
import type { ConnectableType, CopdLungFunctionRecord, DeviceReading, ReadingType } from './types'

const isInFront = (page: number) => platform.navigation.pages().at(-1)?.key === page

/**
 * While the page is in front, these devices are looked for without long pauses. A page that needs them only now and
 * then says when.
 */
export function useDevicePage(devTypes: readonly ConnectableType[], isNeeded = () => true): void {
  const setActive = (active: boolean) => {
    for (const devType of devTypes) kinds[devType].reconnect.setPageActive(active)
  }
  const { key } = usePage({ show: () => setActive(isNeeded()), hide: () => setActive(false) })
  watch(isNeeded, (needed) => isInFront(key) && setActive(needed))
  // The page may be in front already when the part of it that needs devices appears.
  if (isInFront(key)) setActive(isNeeded())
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

/** The page that has last stopped taking readings: what was being measured then is its resident's. */
let left = { page: 0, resident: '', at: 0 }

/**
 * Looks for the devices like `useDevicePage`, and hands over only what was measured since the page opened and arrives
 * while it is in front: anything else may belong to another resident.
 */
export function useReadings<Type extends ReadingType>(
  devTypes: readonly Type[],
  take: (reading: DeviceReading<Type>) => void,
  about = NOBODY,
): void {
  useDevicePage(devTypes)
  const leave = () => {
    left = { page: key, resident: about.resident(), at: Date.now() }
  }
  const { key } = usePage({ hide: leave })
  onScopeDispose(leave)
  const openedAt = Date.now()

  function isBegunWithAnother(startedAt: number): boolean {
    if (startedAt < about.since()) return true
    // Pages of different kinds are filled in for one resident, one after the other.
    const isSame = left.page === key || isSameIdNumber(left.resident, about.resident())
    return !isSame && startedAt < left.at
  }

  function whyNot(reading: DeviceReading): string | undefined {
    const { measuredAt, startedAt = measuredAt } = reading
    if (measuredAt < Math.max(openedAt, about.since()))
      return '设备传来较早的测量值，没有填入。如果是刚测的，请校准设备上的时间'
    if (!isBegunWithAnother(startedAt)) return undefined
    const value = 'highPressure' in reading ? `${reading.highPressure}/${reading.lowPressure}` : '测量值'
    return `${value}是上一位居民的表单打开时开始测的，没有填入，请核对或重新测量`
  }

  /** Some devices report several times a second, and one word about that is enough. */
  let toldAbout: number | undefined

  function refuse({ measuredAt, startedAt = measuredAt }: DeviceReading, reason: string): void {
    if (startedAt !== toldAbout) $toast(reason)
    toldAbout = startedAt
  }

  onScopeDispose(
    platform.events.on('getBleValue', ({ data }) => {
      if (!isInFront(key) || !devTypes.some((wanted) => wanted === data.devType)) return
      const reason = whyNot(data)
      if (reason) refuse(data, reason)
      else take(data as DeviceReading<Type>)
    }),
  )
}

/**
 * The same for the spirometer: hands over each test of the lungs that is made while the page is in front. Vital signs,
 * and what the spirometer had stored, wait in its panel until the doctor applies them.
 */
export function useLungTests(take: (record: CopdLungFunctionRecord) => void): void {
  useDevicePage(['COPD-RESP'])
  const { key } = usePage()
  onScopeDispose(
    platform.events.on('copdRecord', (record) => {
      if (record.isNewTest && isInFront(key)) take(record)
    }),
  )
  // It would stay awake as long as it is connected.
  onScopeDispose(copd.disconnect)
}
