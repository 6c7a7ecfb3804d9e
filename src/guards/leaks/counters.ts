/** Counts the operations that fill the memory if they run too often, and records their callers. */
import { maskPersonalData } from '@/common/mask'
import { platform } from '@/platform'
import { wrapMethod } from '@/platform/wrap-method'

/** Records the caller of only one in 25 calls, because reading the stack takes time. */
const CALLS_PER_SAMPLE = 25
const LARGE_VALUE_SIZE = 100_000
const MAX_CALLERS = 60
const MAX_CALLER_LENGTH = 260
/** The first lines of a stack trace belong to the counting itself. */
const OWN_FRAME_COUNT = 5
const CALLER_FRAME_COUNT = 3

interface OperationStats {
  n: number
  /** Total length of the processed texts and lists. */
  size: number
  ms: number
  /** The number of samples by caller. */
  callers: Map<string, number>
}

const statsByOperation = new Map<string, OperationStats>()
/** Prevents the counting from counting its own operations. */
let isRecordingCall = false

function describeCallers(): string {
  const frames =
    new Error().stack?.split('\n').slice(OWN_FRAME_COUNT, OWN_FRAME_COUNT + CALLER_FRAME_COUNT) ?? []
  return frames.map((frame) => frame.trim()).join('|')
}

function incrementCallerCount(callerCounts: Map<string, number>, caller: string): void {
  const currentCount = callerCounts.get(caller)
  if (currentCount !== undefined || callerCounts.size < MAX_CALLERS)
    callerCounts.set(caller, (currentCount ?? 0) + 1)
}

const getLength = (value: unknown) => (typeof value === 'string' || Array.isArray(value) ? value.length : 0)

function recordCall(name: string, args: readonly unknown[], result: unknown, ms: number): void {
  const operationStats = statsByOperation.get(name) ?? { n: 0, size: 0, ms: 0, callers: new Map() }
  statsByOperation.set(name, operationStats)
  const size = getLength(args[0]) || getLength(result)
  operationStats.n++
  operationStats.size += size
  operationStats.ms += ms
  if (operationStats.n % CALLS_PER_SAMPLE !== 1 && size < LARGE_VALUE_SIZE) return
  const sqlNote = name.startsWith('sql')
    ? `|SQL:${maskPersonalData(String(args[1]).replace(/\s+/g, ' '))}`
    : ''
  incrementCallerCount(
    operationStats.callers,
    `${describeCallers()}${sqlNote.slice(0, 80)}`.slice(0, MAX_CALLER_LENGTH),
  )
}

type AnyMethod = (...args: never[]) => unknown

function startCountingMethodCalls<Name extends string>(
  category: string,
  target: Record<Name, AnyMethod>,
  names: readonly Name[],
) {
  const methods: Record<string, AnyMethod> = target
  return names.map((name) =>
    wrapMethod(methods, name, (callOriginal, ...args) => {
      if (isRecordingCall) return callOriginal(...args)
      const start = performance.now()
      const result = callOriginal(...args)
      isRecordingCall = true
      try {
        recordCall(`${category}.${name}`, args, result, performance.now() - start)
      } finally {
        isRecordingCall = false
      }
      return result
    }),
  )
}

/** Returns the function that stops the counting. */
export function startCountingOperations(): () => void {
  const cleanups = [
    startCountingMethodCalls('json', JSON, ['parse', 'stringify']),
    startCountingMethodCalls('arr', Array.prototype, [
      'map',
      'filter',
      'forEach',
      'reduce',
      'slice',
      'sort',
      'concat',
    ]),
    startCountingMethodCalls('store', platform.storage, ['get', 'set']),
    startCountingMethodCalls('sql', platform.sqlite, ['query', 'run']),
    startCountingMethodCalls('req', platform.http, ['request']),
    startCountingMethodCalls('timer', globalThis, ['setTimeout', 'setInterval']),
    startCountingMethodCalls('event', platform.events, ['on', 'emit']),
  ].flat()
  return () => {
    for (const cleanUp of cleanups) cleanUp?.()
  }
}

/** Returns the counts of each operation, with its three most frequent callers. */
export function getOperationCounts() {
  isRecordingCall = true
  try {
    return Object.fromEntries(
      [...statsByOperation].map(([name, { n, size, ms, callers }]) => [
        name,
        { n, size, ms: Math.round(ms), callers: [...callers].sort(([, a], [, b]) => b - a).slice(0, 3) },
      ]),
    )
  } finally {
    isRecordingCall = false
  }
}
