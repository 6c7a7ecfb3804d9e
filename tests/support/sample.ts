/** What tests ask of their sample server, and what they have go wrong there. */
import type { Page } from '@playwright/test'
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

/** Keeps the application waiting for its next answer from an address, until the function that this returns is called. */
export async function holdAnswer(page: Page, path: string): Promise<() => void> {
  let release = () => {}
  const released = new Promise<void>((resolve) => {
    release = resolve
  })
  await page.route(
    (url) => decodeURIComponent(url.href).includes(path),
    async (route) => {
      const response = await route.fetch()
      await released
      await route.fulfill({ response })
    },
    { times: 1 },
  )
  return release
}
