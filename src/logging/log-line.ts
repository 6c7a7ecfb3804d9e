import dayjs from 'dayjs'
import { maskSecrets } from '@/common/mask'
import { isRecord } from '@/common/values'

const MAX_LINE_LENGTH = 70_000
const SHORTENED_TEXT_LENGTH = 30_000
const UNSERIALIZABLE_TEXT = '[Unserializable log payload]'

const formatCurrentTime = () => {
  const now = dayjs()
  return now.format('YYYY-MM-DD HH:mm:ss.') + String(now.millisecond()).padStart(2, '0')
}

function toMessageText(message: unknown): string {
  if (typeof message === 'string') return message
  if (message instanceof Error) return `${message.message} ${message.stack ?? ''}`
  try {
    return JSON.stringify(message) ?? String(message)
  } catch {
    return UNSERIALIZABLE_TEXT
  }
}

const shortenText = (value: unknown) =>
  typeof value === 'string' ? value.slice(0, SHORTENED_TEXT_LENGTH) : value

function shortenTexts(extra: unknown): unknown {
  if (!isRecord(extra)) return extra
  return Object.fromEntries(Object.entries(extra).map(([name, value]) => [name, shortenText(value)]))
}

/** Formats one line of a log file. Tools that read the logs expect these keys. */
export function formatLogLine(level: string, tag: string, message: unknown, extra?: unknown): string {
  const line = {
    t: formatCurrentTime(),
    ts: Date.now(),
    l: level,
    tag,
    msg: maskSecrets(toMessageText(message)).slice(0, MAX_LINE_LENGTH),
  }
  try {
    const maskedExtra = maskSecrets(extra)
    // Serializes the unmasked data first, to notice circular references: masking would remove them.
    let text = JSON.stringify({ ...line, extra })
    if (maskedExtra !== extra) text = JSON.stringify({ ...line, extra: maskedExtra })
    if (text.length > MAX_LINE_LENGTH) {
      text = JSON.stringify({ ...line, msg: shortenText(line.msg), extra: shortenTexts(maskedExtra) })
    }
    return `${text}\n`
  } catch {
    return `${JSON.stringify({ ...line, msg: '[Unserializable]', extra: UNSERIALIZABLE_TEXT })}\n`
  }
}

/** Masks secrets in a line that the caller has formatted. Parses the line first, so that it stays valid JSON. */
export function maskLogLine(text: string): string {
  try {
    return JSON.stringify(maskSecrets(JSON.parse(text)))
  } catch {
    return maskSecrets(text)
  }
}

/** Returns the line that ends a truncated batch. */
export const buildTruncationNote = (maxBytes: number) =>
  `${JSON.stringify({ t: formatCurrentTime(), l: 'WARN', tag: 'FileLogger', msg: `[本批次日志超过 ${maxBytes} 字节已截断]` })}\n`
