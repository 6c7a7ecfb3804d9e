/** The whole record, which a row keeps as JSON in its column `data`. */
import { isBlank } from '@/common/values'
import { parseExactly } from '@/platform/exact-json'

export type Form = Record<string, unknown>

/** What the device knows better: the server often leaves these empty. */
const PRESERVED_FIELDS: Record<string, readonly string[]> = {
  profile: ['inputter', 'inputterId'],
  followUp: ['photo', 'residentSigna', 'residentSignaImg', 'inputter', 'inputterId', 'examNum', 'divisionId'],
  commonFollowUp: ['photo', 'residentSigna', 'inputter', 'inputterId', 'divisionId'],
  familyFile: ['inputter', 'inputterId'],
  personSign: ['inputter', 'inputterId'],
}

const isPicture = (value: unknown) => typeof value === 'string' && value.startsWith('data:')

/** Nothing when the text holds no record. Identifiers stay exact. */
export function readForm(data: unknown): Form | undefined {
  const form = parseExactly(String(data ?? ''))
  return typeof form === 'object' && form !== null && !Array.isArray(form) ? (form as Form) : undefined
}

/** The server's record with the pictures and fields that only the device has; the same object when there are none. */
export function addPreservedFields(table: string, server: Form, local: Form): Form {
  const preserved = Object.entries(local).filter(
    ([name, value]) =>
      isBlank(server[name]) &&
      !isBlank(value) &&
      (isPicture(value) || PRESERVED_FIELDS[table]?.includes(name)),
  )
  return preserved.length ? { ...server, ...Object.fromEntries(preserved) } : server
}
