/** Makes closed pages heavy on purpose, or fills the memory, to see in the figures what is given back. */
import { exposeToConsole } from '@/logging/debug-hooks'
import { logLeakProbe } from './flags'

const MAX_PAYLOAD_KB = 8_192
const USUAL_PAYLOAD_KB = 256
const BLOCK_NUMBERS = 131_072
const PIECE_KB = 64
const NOTE_EVERY = 4

const TARGETS = ['inst', 'data', 'ctrl'] as const
type Target = (typeof TARGETS)[number]

const state = { target: 'off' as Target | 'off', kb: 0, execs: 0, attaches: 0 }
export const getCanaryState = () => ({ ...state })

const clamp = (given: string | undefined, least: number, most: number, usual: number) =>
  Math.min(most, Math.max(least, Math.trunc(Number(given)) || usual))

/** Hangs the payload on the closed page, on what it was given, or on nothing, for comparison. */
export function attachPayload(instance: object, data: object): void {
  const { target, kb } = state
  if (target === 'off') return
  const __leakCanaryPayload = 'K'.repeat(kb * 1_024)
  if (target !== 'ctrl') Object.assign(target === 'inst' ? instance : data, { __leakCanaryPayload })
  state.attaches++
  if (state.attaches % NOTE_EVERY === 1)
    logLeakProbe('canary', { evt: 'attach', landed: target, kb, attaches: state.attaches })
}

function choosePayload(name: string | undefined, kb: string | undefined) {
  state.target = TARGETS.find((target) => target === name) ?? 'off'
  state.kb = state.target === 'off' ? 0 : clamp(kb, 0, MAX_PAYLOAD_KB, USUAL_PAYLOAD_KB)
  return { target: state.target, kb: state.kb }
}

function fillMemory(mb: string | undefined) {
  const start = performance.now()
  const blocks = Array.from({ length: clamp(mb, 1, 512, 64) }, () =>
    new Array<number>(BLOCK_NUMBERS).fill(1.5),
  )
  return { mode: 'blocks', blocks: blocks.length, ms: Math.round(performance.now() - start) }
}

function churnMemory(mb: string | undefined) {
  const start = performance.now()
  const churnMB = clamp(mb, 1, 512, 64)
  const pieces = (churnMB * 1_024) / PIECE_KB
  let sink = 0
  for (let piece = 0; piece < pieces; piece++) {
    sink = (sink + 'K'.repeat(PIECE_KB * 1_024).length + piece) % 1_000_000_007
  }
  return {
    mode: 'churn',
    churnMB,
    pieceKB: PIECE_KB,
    pieces,
    sink,
    ms: Math.round(performance.now() - start),
  }
}

function sizeOf(value: unknown): number {
  if (typeof value === 'string' || Array.isArray(value)) return value.length
  if (value instanceof Map || value instanceof Set) return value.size
  return typeof value === 'object' && value !== null ? Object.keys(value).length : 0
}

function listGlobals(count: string | undefined) {
  const sizes = Object.keys(globalThis).map((k) => ({
    k: k.slice(0, 48),
    n: sizeOf(Reflect.get(globalThis, k)),
  }))
  const largest = sizes.filter(({ n }) => n > 0).sort((a, b) => b.n - a.n)
  return { globals: largest.slice(0, clamp(count, 1, 200, 40)) }
}

const COMMANDS: Record<string, (...words: string[]) => object> = {
  canary: choosePayload,
  pressure: fillMemory,
  churn: churnMemory,
  globals: listGlobals,
  mark: (...words) => ({ text: words.join(' ').slice(0, 135) }),
}

/** "canary inst 512", "pressure 64", "churn 64", "globals 40", "mark before the second visit". */
export function runLeakCommand(text: string): object | undefined {
  const cmd = text.trim()
  if (!cmd) return undefined
  const [name = '', ...words] = cmd.split(/\s+/)
  const detail = Object.hasOwn(COMMANDS, name) ? COMMANDS[name]?.(...words) : undefined
  state.execs++
  logLeakProbe('canary', {
    cmd: cmd.slice(0, 140),
    detail: detail ?? null,
    execs: state.execs,
    at: Date.now(),
  })
  return detail
}

exposeToConsole({ __leakCanaryExec: runLeakCommand })
