export type Form = Record<string, unknown>

export const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value))

export const form = (value: unknown): Form =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Form) : {}

export const rows = (value: unknown): Form[] => (Array.isArray(value) ? value.map(form) : [])

export const without = (record: Form, ...names: string[]): Form =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)))
