/**
 * Records the last connection events of all devices for troubleshooting. `__bleDiag()` prints them in the browser's
 * console.
 */
import { formatTimeOfDay } from '@/common/dates'
import { errorText } from '@/common/errors'
import { createRingBuffer } from '@/common/ring-buffer'
import { exposeToConsole } from '@/logging/debug-hooks'

const MAX_RECENT_EVENTS = 200

interface DeviceEvent {
  at: number
  device: string
  event: string
  detail: string
}

const recentEvents = createRingBuffer<DeviceEvent>(MAX_RECENT_EVENTS)

export function logDeviceEvent(device: string, event: string, detail: unknown = ''): void {
  recentEvents.add({ at: Date.now(), device, event, detail: detail === '' ? '' : errorText(detail) })
}

/** Returns the newest `count` events, oldest first, or all of them if `count` is 0. */
export function getDiagText(count = 0): string {
  const selectedEvents = recentEvents.last(count)
  if (!selectedEvents.length) return '(蓝牙诊断时间线为空)'
  const lines = selectedEvents.map(({ at, device, event, detail }) => {
    const milliseconds = String(at % 1_000).padStart(3, '0')
    return `${formatTimeOfDay(at)}.${milliseconds} ${device} ${event} ${detail}`.trim()
  })
  return [`蓝牙诊断时间线（共 ${selectedEvents.length} 条）`, ...lines].join('\n')
}

exposeToConsole({
  __bleDiag(count?: number) {
    const text = getDiagText(count)
    console.info(text)
    return text
  },
  __bleDiagText: getDiagText,
  __bleDiagClear: recentEvents.clear,
})
