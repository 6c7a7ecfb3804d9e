/** The last steps of every connection, for whoever looks into a problem in the field: `__bleDiag()` in the console. */
import { formatTimeOfDay } from '@/common/dates'
import { errorText } from '@/common/errors'
import { createRingBuffer } from '@/common/ring'
import { exposeToConsole } from '@/logging/debug-hooks'

const MAX_ENTRIES = 200

interface Entry {
  at: number
  device: string
  event: string
  detail: string
}

const entries = createRingBuffer<Entry>(MAX_ENTRIES)

export function logDeviceEvent(device: string, event: string, detail: unknown = ''): void {
  entries.add({ at: Date.now(), device, event, detail: detail === '' ? '' : errorText(detail) })
}

/** Oldest first; with a count only the newest ones. */
export function getDiagText(count = 0): string {
  const taken = entries.last(count)
  if (!taken.length) return '(蓝牙诊断时间线为空)'
  const lines = taken.map(({ at, device, event, detail }) => {
    const ms = String(at % 1_000).padStart(3, '0')
    return `${formatTimeOfDay(at)}.${ms} ${device} ${event} ${detail}`.trim()
  })
  return [`蓝牙诊断时间线（共 ${taken.length} 条）`, ...lines].join('\n')
}

exposeToConsole({
  __bleDiag(count?: number) {
    const text = getDiagText(count)
    console.info(text)
    return text
  },
  __bleDiagText: getDiagText,
  __bleDiagClear: entries.clear,
})
