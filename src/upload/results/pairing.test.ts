/*
 * Checks which sent record `pairUploadResults` assigns to each result. The table runs without
 * `keepsOrder`, so only identifiers, keys and the rule for a single leftover refusal can pair
 * there. Later tests switch it on, so that similar values and positions count as well. Records and
 * results get their keys from the same function, which makes them comparable.
 */
import { expect, it } from 'vitest'
import { buildFollowUpBusinessKey, pairUploadResults } from './pairing'

const LONG_ID = '1672793146020962305'
const keyOf = ({ certNumId, followupDate }: Record<string, unknown>) =>
  buildFollowUpBusinessKey(certNumId, followupDate)

const createRecord = (certNumId: string, followupDate: string, ...serverIds: unknown[]) => ({
  serverIds,
  key: keyOf({ certNumId, followupDate }),
})
const createResult = (certNumId: string, followupDate: string, id?: string) => ({
  data: { certNumId, followupDate, id },
})
const refusal = { code: '1' }

// Each row ends with the index of the record expected for each result, or undefined if it stays
// unmatched. In the first row, the key points to record 0, but identifiers are compared before
// keys, so record 1 wins.
it.each([
  [
    'by its identifier rather than its key',
    [createRecord('A', '2026-05-01'), createRecord('A', '2026-05-02', LONG_ID)],
    [createResult('A', '2026-05-01', LONG_ID)],
    [1],
  ],
  [
    'by its key if the identifier is new',
    [createRecord('A', '2026-05-01', '7')],
    [createResult('A', '2026-05-01', '8')],
    [0],
  ],
  [
    'with none of two records that share its key',
    [createRecord('A', '2026-05-01'), createRecord('A', '2026-05-01'), createRecord('B', '2026-05-01')],
    [createResult('B', '2026-05-01'), createResult('A', '2026-05-01')],
    [2, undefined],
  ],
  [
    'with no record that is already paired',
    [createRecord('A', '2026-05-01')],
    [createResult('A', '2026-05-01'), createResult('A', '2026-05-01')],
    [0, undefined],
  ],
  [
    'with the last unpaired record if it is the only refusal',
    [createRecord('A', '2026-05-01'), createRecord('B', '2026-05-01')],
    [refusal, createResult('A', '2026-05-01')],
    [1, 0],
  ],
  [
    'with no record if there are several refusals without a key',
    [createRecord('A', ''), createRecord('B', '')],
    [refusal, refusal],
    [undefined, undefined],
  ],
  [
    'with no record if it is accepted without a key',
    [createRecord('A', '2026-05-01')],
    [{ code: '0' }],
    [undefined],
  ],
])('pairs a result %s', (_how, records, results, expected) => {
  const { pairs, unmatched } = pairUploadResults(results, records, keyOf)
  const pairedRecords = results.map((one) => pairs.find(({ result }) => result === one)?.sent)
  expect(pairedRecords).toEqual(expected.map((i) => (i === undefined ? undefined : records[i])))
  expect(unmatched).toHaveLength(expected.filter((i) => i === undefined).length)
})

it('pairs a refusal with the record that no other result contains', () => {
  const records = ['70', '82'].map((rate) => ({ ...createRecord('A', '2026-05-01'), form: { rate } }))
  const visit = { certNumId: 'A', followupDate: '2026-05-01' }
  const results = [
    { code: '1', data: visit },
    { code: '0', data: { ...visit, id: '7', rate: '70' } },
  ]
  // The accepted result is paired first although it comes second. Its rate of 70 selects record 0,
  // which leaves 82 to the refusal. The pairs are returned in the order of the results.
  const { pairs } = pairUploadResults(results, records, keyOf, true)
  expect(pairs.map(({ sent }) => sent.form.rate)).toEqual(['82', '70'])
})

it('pairs new records with the same key in their order', () => {
  const records = [createRecord('A', '2026-05-01'), createRecord('A', '2026-05-01')]
  const results = [{ code: '1', ...createResult('A', '2026-05-01') }, createResult('A', '2026-05-01', '7')]
  const { pairs } = pairUploadResults(results, records, keyOf, true)
  // Both records have equal content, so `indexOf` tells them apart by identity. Neither resembles
  // result 7 more, so it takes the one in its own place, 1, and the refusal gets 0.
  expect(pairs.map(({ sent }) => records.indexOf(sent))).toEqual([0, 1])
})

it('pairs results without a key by their position only if none is missing', () => {
  const records = [createRecord('A', ''), createRecord('B', '')]
  const accepted = { code: '0' }
  const getPairs = (results: (typeof accepted)[]) => pairUploadResults(results, records, keyOf, true).pairs
  expect(getPairs([accepted, accepted]).map(({ sent }) => sent)).toEqual(records)
  // With one result for two records, it could belong to either.
  expect(getPairs([accepted])).toEqual([])
})

it('builds no visit key without an ID number, and omits an invalid day from the key', () => {
  expect(buildFollowUpBusinessKey('', '2026-05-01')).toBeUndefined()
  // Such a key can match all visits of the resident.
  expect(buildFollowUpBusinessKey('A', 'soon')).toBe('fu:A')
})
