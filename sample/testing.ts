/** A sample server for the unit tests of a file. Each of them begins with the usual records and without faults. */
import { afterAll, beforeAll, beforeEach } from 'vitest'
import type { FaultRule } from './faults'
import { type SampleServer, startSampleServer } from './main'
import type { SampleRecordKind } from './records'
import type { JsonRecord } from './values'

export function useSampleServer() {
  const sample = {} as SampleServer
  const control = (rules: object) =>
    fetch(`${sample.url}/__control`, { method: 'POST', body: JSON.stringify(rules) })

  beforeAll(async () => {
    Object.assign(sample, await startSampleServer({ port: 0 }))
  })
  beforeEach(async () => {
    await control({ reset: true })
  })
  afterAll(() => sample.close())

  return Object.assign(sample, {
    disturb: (...rules: FaultRule[]) => control(rules),
    /** Nothing goes wrong any more, and what was uploaded is forgotten. */
    reset: () => control({ reset: true }),
    /** What the server holds: everybody's records, or one resident's. */
    async records<Kept = JsonRecord>(kind: SampleRecordKind, certNumId = ''): Promise<Kept[]> {
      const reply = await fetch(`${sample.url}/__records?${new URLSearchParams({ kind, certNumId })}`)
      return reply.json()
    },
  })
}
