/** What tests ask of their sample server, and what they have go wrong there. */
import type { Rule } from '../../sample/faults'
import type { Kind } from '../../sample/records'
import type { Sample } from './app'

/** The records that the server holds: everybody's, or one resident's. */
export async function recordsOn<Kept = Record<string, unknown>>(
  { url }: Sample,
  kind: Kind,
  certNumId = '',
): Promise<Kept[]> {
  const reply = await fetch(`${url}/__records?${new URLSearchParams({ kind, certNumId })}`)
  return reply.json()
}

export async function disturb({ url }: Sample, ...rules: Rule[]): Promise<void> {
  await fetch(`${url}/__control`, { method: 'POST', body: JSON.stringify(rules) })
}
