/**
 * Attaches large texts to closed pages, or fills the memory in other ways, to see whether the browser frees it again.
 */
import { exposeToConsole } from '@/logging/debug-hooks'
import { logLeakProbe } from './flags'

const MAX_PAYLOAD_KB = 8_192
const DEFAULT_PAYLOAD_KB = 256
/**
 * A JavaScript engine normally stores a fractional number in 8 bytes, so 131,072 of them take 1
 * MB.
 */
const NUMBERS_PER_MB = 131_072
const CHURN_PIECE_KB = 64
const ATTACHMENTS_PER_LOG_LINE = 4

const PAYLOAD_TARGETS = ['inst', 'data', 'ctrl'] as const
type PayloadTarget = (typeof PAYLOAD_TARGETS)[number]

/**
 * Shared by the commands, which set the target and the size, and by attachPayload, which reads
 * them whenever a page closes. "execs" counts commands, including unknown ones, and "attaches"
 * counts created texts, including those of the target "ctrl".
 */
const payloadState = { target: 'off' as PayloadTarget | 'off', kb: 0, execs: 0, attaches: 0 }
export const getPayloadState = () => ({ ...payloadState })

/**
 * A missing text, a text that isn't a number, and "0" all give the default value, because NaN and
 * 0 are both falsy. Other numbers lose their fraction and are moved into the range: with a range
 * of 0 to 8,192, "99999" gives 8,192 and "-5" gives 0.
 */
const parseClampedNumber = (text: string | undefined, min: number, max: number, defaultValue: number) =>
  Math.min(max, Math.max(min, Math.trunc(Number(text)) || defaultValue))

/**
 * Attaches a large text to the closed page or to its parameters. With the target "ctrl", only creates the text, for
 * comparison.
 */
export function attachPayload(instance: object, data: object): void {
  const { target, kb } = payloadState
  if (target === 'off') return
  const __leakCanaryPayload = 'K'.repeat(kb * 1_024)
  if (target !== 'ctrl') Object.assign(target === 'inst' ? instance : data, { __leakCanaryPayload })
  payloadState.attaches++
  // Logs the first attachment, then the fifth, the ninth and so on, because the counter has
  // already been raised here.
  if (payloadState.attaches % ATTACHMENTS_PER_LOG_LINE === 1)
    logLeakProbe('canary', { evt: 'attach', landed: target, kb, attaches: payloadState.attaches })
}

function configureTestPayload(targetName: string | undefined, kb: string | undefined) {
  // An unknown or missing target name turns the payloads off and sets the size to 0, so "canary
  // off 50" gives 0 KB. Texts that are already attached stay where they are.
  payloadState.target = PAYLOAD_TARGETS.find((target) => target === targetName) ?? 'off'
  payloadState.kb =
    payloadState.target === 'off' ? 0 : parseClampedNumber(kb, 0, MAX_PAYLOAD_KB, DEFAULT_PAYLOAD_KB)
  return { target: payloadState.target, kb: payloadState.kb }
}

function fillMemory(mb: string | undefined) {
  const start = performance.now()
  // Each block is one list of 1 MB, and all of them are in memory together until the function
  // returns. The value 1.5 matters, because engines may store whole numbers in fewer bytes. Only
  // the number of blocks is returned, so nothing here keeps the lists afterwards.
  const blocks = Array.from({ length: parseClampedNumber(mb, 1, 512, 64) }, () =>
    new Array<number>(NUMBERS_PER_MB).fill(1.5),
  )
  return { mode: 'blocks', blocks: blocks.length, ms: Math.round(performance.now() - start) }
}

function churnMemory(mb: string | undefined) {
  const start = performance.now()
  const churnMB = parseClampedNumber(mb, 1, 512, 64)
  // Unlike fillMemory, this creates pieces that are garbage at once. 1 MB gives 1,024 / 64 = 16
  // pieces of 65,536 characters, and the checksum 16 * 65,536 + (0 + 1 + ... + 15) = 1,048,696.
  const pieceCount = (churnMB * 1_024) / CHURN_PIECE_KB
  // Uses each text, so that the JavaScript engine can't skip creating it.
  let checksum = 0
  for (let piece = 0; piece < pieceCount; piece++) {
    checksum = (checksum + 'K'.repeat(CHURN_PIECE_KB * 1_024).length + piece) % 1_000_000_007
  }
  return {
    mode: 'churn',
    churnMB,
    pieceKB: CHURN_PIECE_KB,
    pieces: pieceCount,
    sink: checksum,
    ms: Math.round(performance.now() - start),
  }
}

/**
 * Measures by number of entries, not by bytes: characters, list items, map or set entries, or an
 * object's own enumerable keys. Functions, numbers, null and undefined count as 0, and listGlobals
 * then leaves them out.
 */
function getSize(value: unknown): number {
  if (typeof value === 'string' || Array.isArray(value)) return value.length
  if (value instanceof Map || value instanceof Set) return value.size
  return typeof value === 'object' && value !== null ? Object.keys(value).length : 0
}

function listGlobals(count: string | undefined) {
  // Object.keys returns only enumerable globals, so built-in ones such as Array or JSON don't
  // appear.
  const globalSizes = Object.keys(globalThis).map((k) => ({
    k: k.slice(0, 48),
    n: getSize(Reflect.get(globalThis, k)),
  }))
  const globalsBySize = globalSizes.filter(({ n }) => n > 0).sort((a, b) => b.n - a.n)
  return { globals: globalsBySize.slice(0, parseClampedNumber(count, 1, 200, 40)) }
}

const LEAK_COMMANDS: Record<string, (...words: string[]) => object> = {
  canary: configureTestPayload,
  pressure: fillMemory,
  churn: churnMemory,
  globals: listGlobals,
  mark: (...words) => ({ text: words.join(' ').slice(0, 135) }),
}

/**
 * Runs a command such as "canary inst 512", "pressure 64", "churn 64", "globals 40" or "mark before the second visit".
 */
export function runLeakCommand(text: string): object | undefined {
  const command = text.trim()
  if (!command) return undefined
  const [commandName = '', ...commandArgs] = command.split(/\s+/)
  // Checks for an own property, because a word such as "toString" would otherwise find the method
  // that every object inherits. An unknown command returns undefined, but is still counted and
  // logged, with the detail null.
  const commandResult = Object.hasOwn(LEAK_COMMANDS, commandName)
    ? LEAK_COMMANDS[commandName]?.(...commandArgs)
    : undefined
  payloadState.execs++
  logLeakProbe('canary', {
    cmd: command.slice(0, 140),
    detail: commandResult ?? null,
    execs: payloadState.execs,
    at: Date.now(),
  })
  return commandResult
}

exposeToConsole({ __leakCanaryExec: runLeakCommand })
