import { toCodes } from '@/forms/conditions'
import { type Form, type FormRecord, findField } from '@/forms/types'

const MAX_PREVIEW_LENGTH = 24
const MIN_IMAGE_LENGTH = 512
const BASE64_START_PATTERN = /^[A-Za-z\d+/=]{64}/

const isImageData = (text: string) =>
  text.startsWith('data:image/') || (text.length > MIN_IMAGE_LENGTH && BASE64_START_PATTERN.test(text))

/** Shortens a value for the list of importable fields. */
export function formatValuePreview(value: unknown): string {
  if (Array.isArray(value)) return `${value.length} 项`
  if (typeof value === 'object' && value !== null) return '已填写'
  const text = String(value ?? '')
  if (isImageData(text)) return '图片'
  return text.length > MAX_PREVIEW_LENGTH ? `${text.slice(0, MAX_PREVIEW_LENGTH)}…` : text || '空'
}

function formatFieldPreview(form: Form, key: string, value: unknown): string {
  const field = findField(form.definition, key)?.field
  if (!field || !('options' in field)) return formatValuePreview(value)
  const options = form.options(field.options)
  const optionTexts = toCodes(value).map(
    (code) => options.find((option) => option.value === code)?.text ?? code,
  )
  return formatValuePreview(optionTexts.join('、'))
}

/** Returns a preview of a field, with the texts of its options instead of their codes. */
export function previewValues(form: Form, keys: readonly string[], data: FormRecord): string {
  // Only pairs show two values. Other fields are previewed by their first one.
  const isPair = findField(form.definition, keys[0]!)?.field.kind === 'pair'
  const previewedKeys = isPair ? keys : keys.filter((key) => key in data).slice(0, 1)
  return previewedKeys.map((key) => (key in data ? formatFieldPreview(form, key, data[key]) : '')).join('/')
}
