/** What a value from a server, a form or the storage turns out to be. */

/** Nothing was given. */
export const isBlank = (value: unknown): boolean => value === undefined || value === null || value === ''

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
