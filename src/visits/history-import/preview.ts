import { toCodes } from '@/forms/conditions'
import { type Form, type FormRecord, findField } from '@/forms/types'

const LONGEST_PREVIEW = 24
const LONGEST_TEXT = 512
const BASE64_START = /^[A-Za-z\d+/=]{64}/

const isImage = (text: string) =>
  text.startsWith('data:image/') || (text.length > LONGEST_TEXT && BASE64_START.test(text))

/** Enough of a value to recognise it. */
export function formatValuePreview(value: unknown): string {
  if (Array.isArray(value)) return `${value.length} 项`
  if (typeof value === 'object' && value !== null) return '已填写'
  const text = String(value ?? '')
  if (isImage(text)) return '图片'
  return text.length > LONGEST_PREVIEW ? `${text.slice(0, LONGEST_PREVIEW)}…` : text || '空'
}

function previewValue(form: Form, key: string, value: unknown): string {
  const field = findField(form.definition, key)?.field
  if (!field || !('options' in field)) return formatValuePreview(value)
  const options = form.options(field.options)
  const texts = toCodes(value).map((code) => options.find((option) => option.value === code)?.text ?? code)
  return formatValuePreview(texts.join('、'))
}

/** What the form would show under these keys: the texts of its choices instead of their codes. */
export function previewValues(form: Form, keys: readonly string[], data: FormRecord): string {
  // Of several values that aren't a pair the first one says most.
  const isPair = findField(form.definition, keys[0]!)?.field.kind === 'pair'
  const shown = isPair ? keys : keys.filter((key) => key in data).slice(0, 1)
  return shown.map((key) => (key in data ? previewValue(form, key, data[key]) : '')).join('/')
}
