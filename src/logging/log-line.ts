import dayjs from 'dayjs'
import { maskSecrets } from '@/common/mask'
import { isRecord } from '@/common/values'

const MAX_LINE_LENGTH = 70_000
const SHORTENED_LENGTH = 30_000
const UNSERIALIZABLE = '[Unserializable log payload]'

const timeText = () => {
  const now = dayjs()
  return now.format('YYYY-MM-DD HH:mm:ss.') + String(now.millisecond()).padStart(2, '0')
}

function messageText(message: unknown): string {
  if (typeof message === 'string') return message
  if (message instanceof Error) return `${message.message} ${message.stack ?? ''}`
  try {
    return JSON.stringify(message) ?? String(message)
  } catch {
    return UNSERIALIZABLE
  }
}

const shorten = (value: unknown) => (typeof value === 'string' ? value.slice(0, SHORTENED_LENGTH) : value)

function shortenTexts(extra: unknown): unknown {
  if (!isRecord(extra)) return extra
  return Object.fromEntries(Object.entries(extra).map(([name, value]) => [name, shorten(value)]))
}

/** One line of a log file, as its readers expect it. */
export function formatLine(level: string, tag: string, message: unknown, extra?: unknown): string {
  const line = {
    t: timeText(),
    ts: Date.now(),
    l: level,
    tag,
    msg: maskSecrets(messageText(message)).slice(0, MAX_LINE_LENGTH),
  }
  try {
    const shown = maskSecrets(extra)
    // Before the masking, which takes out what makes a record unserializable: that it contains itself.
    let text = JSON.stringify({ ...line, extra })
    if (shown !== extra) text = JSON.stringify({ ...line, extra: shown })
    if (text.length > MAX_LINE_LENGTH) {
      text = JSON.stringify({ ...line, msg: shorten(line.msg), extra: shortenTexts(shown) })
    }
    return `${text}\n`
  } catch {
    return `${JSON.stringify({ ...line, msg: '[Unserializable]', extra: UNSERIALIZABLE })}\n`
  }
}

/** For a line that its caller has formed; masked as a value, so that it stays the JSON it is. */
export function maskLine(text: string): string {
  try {
    return JSON.stringify(maskSecrets(JSON.parse(text)))
  } catch {
    return maskSecrets(text)
  }
}

/** Stands at the end of a batch that had to be cut. */
export const buildTruncationNote = (maxBytes: number) =>
  `${JSON.stringify({ t: timeText(), l: 'WARN', tag: 'FileLogger', msg: `[本批次日志超过 ${maxBytes} 字节已截断]` })}\n`
