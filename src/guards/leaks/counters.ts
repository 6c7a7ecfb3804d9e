/** Counts the operations that fill memory when they run too often, and where they are called from. */
import { maskPersonalData } from '@/common/mask'
import { platform } from '@/platform'
import { wrapMethod } from '@/platform/wrap'

const SAMPLE_EVERY = 25
const LARGE_TEXT = 100_000
const MAX_KEYS = 60
const KEY_LENGTH = 260
/** Of the counting itself, in a stack trace. */
const OWN_FRAMES = 5
const CALLER_FRAMES = 3

interface Count {
  n: number
  /** Characters of texts, items of lists. */
  size: number
  ms: number
  /** How often a sample came from there. */
  callers: Map<string, number>
}

const counts = new Map<string, Count>()
/** What the counting itself does isn't counted. */
let isCounting = false

function callers(): string {
  const frames = new Error().stack?.split('\n').slice(OWN_FRAMES, OWN_FRAMES + CALLER_FRAMES) ?? []
  return frames.map((frame) => frame.trim()).join('|')
}

function addTo(found: Map<string, number>, key: string): void {
  const known = found.get(key)
  if (known !== undefined || found.size < MAX_KEYS) found.set(key, (known ?? 0) + 1)
}

const sizeOf = (value: unknown) => (typeof value === 'string' || Array.isArray(value) ? value.length : 0)

function count(name: string, args: readonly unknown[], result: unknown, ms: number): void {
  const known = counts.get(name) ?? { n: 0, size: 0, ms: 0, callers: new Map() }
  counts.set(name, known)
  const size = sizeOf(args[0]) || sizeOf(result)
  known.n++
  known.size += size
  known.ms += ms
  if (known.n % SAMPLE_EVERY !== 1 && size < LARGE_TEXT) return
  const statement = name.startsWith('sql')
    ? `|SQL:${maskPersonalData(String(args[1]).replace(/\s+/g, ' '))}`
    : ''
  addTo(known.callers, `${callers()}${statement.slice(0, 80)}`.slice(0, KEY_LENGTH))
}

type Call = (...args: never[]) => unknown

function watch<Name extends string>(category: string, target: Record<Name, Call>, names: readonly Name[]) {
  const calls: Record<string, Call> = target
  return names.map((name) =>
    wrapMethod(calls, name, (call, ...args) => {
      if (isCounting) return call(...args)
      const start = performance.now()
      const result = call(...args)
      isCounting = true
      try {
        count(`${category}.${name}`, args, result, performance.now() - start)
      } finally {
        isCounting = false
      }
      return result
    }),
  )
}

/** Answers what ends it. */
export function countOperations(): () => void {
  const ends = [
    watch('json', JSON, ['parse', 'stringify']),
    watch('arr', Array.prototype, ['map', 'filter', 'forEach', 'reduce', 'slice', 'sort', 'concat']),
    watch('store', platform.storage, ['get', 'set']),
    watch('sql', platform.sqlite, ['query', 'run']),
    watch('req', platform.http, ['request']),
    watch('timer', globalThis, ['setTimeout', 'setInterval']),
    watch('event', platform.events, ['on', 'emit']),
  ].flat()
  return () => {
    for (const end of ends) end?.()
  }
}

/** The dearest callers of each operation. */
export function describeOperations() {
  isCounting = true
  try {
    return Object.fromEntries(
      [...counts].map(([name, { n, size, ms, callers }]) => [
        name,
        { n, size, ms: Math.round(ms), callers: [...callers].sort(([, a], [, b]) => b - a).slice(0, 3) },
      ]),
    )
  } finally {
    isCounting = false
  }
}
