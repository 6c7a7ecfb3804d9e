import { maskSecrets } from '@/common/mask'

/** Photographs and signatures, which would fill hundreds of kilobytes. */
const PICTURE_PATTERN = /(data:image\/[\w+.-]+;base64,)[\w+/=]{64,}/g

/** Formats a stored value for support staff, without passwords, tokens and pictures. */
export function formatWithoutSecrets(name: string, value: unknown, indent = 0): string {
  const maskedValue = maskSecrets({ [name]: value })[name]
  const text =
    typeof maskedValue === 'string' ? maskedValue : (JSON.stringify(maskedValue, null, indent) ?? '')
  return text.replace(PICTURE_PATTERN, '$1…')
}
