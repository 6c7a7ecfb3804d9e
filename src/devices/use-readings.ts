/** How a page takes what the devices measure. */
import { onScopeDispose } from 'vue'
import { usePage } from '@/navigation/page'
import { platform } from '@/platform'
import './events'
import type { DeviceReading } from './types'

type ReadingType = DeviceReading['devType']
export type ReadingOf<Type extends ReadingType> = Extract<DeviceReading, { devType: Type }>

/** Hands over only what was measured since the page opened and arrives while it is on top: the others are not its resident's. */
export function useReadings<Type extends ReadingType>(
  devTypes: readonly Type[],
  take: (reading: ReadingOf<Type>) => void,
): void {
  const { key: page } = usePage()
  const openedAt = Date.now()
  const isWanted = (reading: DeviceReading): reading is ReadingOf<Type> =>
    (devTypes as readonly string[]).includes(reading.devType)
  onScopeDispose(
    platform.events.on('getBleValue', ({ data }) => {
      if (!isWanted(data) || data.measuredAt < openedAt) return
      if (platform.navigation.pages().at(-1)?.key === page) take(data)
    }),
  )
}
