/** How a page gets what the devices measure. */
import { onScopeDispose, watch } from 'vue'
import { $toast } from '@/common/toast'
import { usePage } from '@/navigation/page'
import { platform } from '@/platform'
import { kinds } from './kinds'
import type { ConnectableType, DeviceReading, ReadingType } from './types'

/**
 * While the page is in front, these devices are looked for without long pauses. A page that needs them only now and
 * then says when.
 */
export function useDevicePage(devTypes: readonly ConnectableType[], isNeeded = () => true): void {
  const setActive = (active: boolean) => {
    for (const devType of devTypes) kinds[devType].reconnect.setPageActive(active)
  }
  const { key } = usePage({ show: () => setActive(isNeeded()), hide: () => setActive(false) })
  const isInFront = () => platform.navigation.pages().at(-1)?.key === key
  watch(isNeeded, (needed) => isInFront() && setActive(needed))
  // The page may be in front already when the part of it that needs devices appears.
  if (isInFront()) setActive(isNeeded())
  onScopeDispose(() => setActive(false))
}

/** The page that has last stopped taking readings: what was being measured then is its resident's. */
let left = { page: 0, at: 0 }

/**
 * Looks for the devices like `useDevicePage`, and hands over only what was measured since the page opened and arrives
 * while it is in front: anything else may belong to another resident.
 */
export function useReadings<Type extends ReadingType>(
  devTypes: readonly Type[],
  take: (reading: DeviceReading<Type>) => void,
): void {
  useDevicePage(devTypes)
  const leave = () => {
    left = { page: key, at: Date.now() }
  }
  const { key } = usePage({ hide: leave })
  onScopeDispose(leave)
  const openedAt = Date.now()
  const isWanted = ({ devType, measuredAt }: DeviceReading) =>
    devTypes.some((wanted) => wanted === devType) && measuredAt >= openedAt
  onScopeDispose(
    platform.events.on('getBleValue', ({ data }) => {
      const isInFront = platform.navigation.pages().at(-1)?.key === key
      if (!isInFront || !isWanted(data)) return
      if (left.page !== key && data.startedAt !== undefined && data.startedAt < left.at)
        $toast('这次测量是在另一张表单里开始的，没有填入，请重新测量')
      else take(data as DeviceReading<Type>)
    }),
  )
}
