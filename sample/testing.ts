/** Starts a sample server for a file of unit tests, and resets it before each test. */
import { afterAll, beforeAll, beforeEach } from 'vitest'
import type { FaultRule } from './faults'
import { type SampleServer, startSampleServer } from './main'
import type { SampleRecordKind } from './records'
import type { JsonRecord } from './values'

export function useSampleServer() {
  const sample = {} as SampleServer
  const sendControl = (rules: object) =>
    fetch(`${sample.url}/__control`, { method: 'POST', body: JSON.stringify(rules) })

  beforeAll(async () => {
    Object.assign(sample, await startSampleServer({ port: 0 }))
  })
  beforeEach(async () => {
    await sendControl({ reset: true })
  })
  afterAll(() => sample.close())

  return Object.assign(sample, {
    disturb: (...rules: FaultRule[]) => sendControl(rules),
    /** Restores the default rules and the original records. */
    reset: () => sendControl({ reset: true }),
    /** Returns the server's records of a kind, of all residents or of one. */
    async records<StoredRecord = JsonRecord>(
      kind: SampleRecordKind,
      certNumId = '',
    ): Promise<StoredRecord[]> {
      const reply = await fetch(`${sample.url}/__records?${new URLSearchParams({ kind, certNumId })}`)
      return reply.json()
    },
  })
}
