import { maskSecrets } from '@/common/mask'

/** Photographs and signatures: hundreds of kilobytes in which there is nothing to read. */
const PICTURE = /(data:image\/[\w+.-]+;base64,)[\w+/=]{64,}/g

/** A stored value as whoever supports the doctors may read it: without passwords, tokens and pictures. */
export function formatWithoutSecrets(name: string, value: unknown, indent = 0): string {
  const shown = maskSecrets({ [name]: value })[name]
  const text = typeof shown === 'string' ? shown : (JSON.stringify(shown, null, indent) ?? '')
  return text.replace(PICTURE, '$1…')
}
