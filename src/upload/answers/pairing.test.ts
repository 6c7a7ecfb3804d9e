/*
 * Runs pairUploadResults on small rows and results and checks which row each result gets, then
 * tries the key builder alone. The table leaves out keepsOrder, so identifiers, unshared keys and
 * a single leftover refusal decide. The later tests pass true, which lets likeness and position
 * decide too.
 */
import { expect, it } from 'vitest'
import { buildFollowUpBusinessKey, pairUploadResults } from './pairing'

/**
 * Kept as a string, because a number of this size would be rounded and match the wrong identifier.
 */
const LONG_ID = '1672793146020962305'
const keyOf = ({ certNumId, followupDate }: Record<string, unknown>) =>
  buildFollowUpBusinessKey(certNumId, followupDate)

const row = (certNumId: string, followupDate: string, ...serverIds: unknown[]) => ({
  serverIds,
  key: keyOf({ certNumId, followupDate }),
})
const result = (certNumId: string, followupDate: string, id?: string) => ({
  data: { certNumId, followupDate, id },
})
/**
 * Without data it has no key, so only its place or being the last one left can pair it.
 */
const refusal = { code: '1' }

it.each([
  [
    'by its identifier before its key',
    [row('A', '2026-05-01'), row('A', '2026-05-02', LONG_ID)],
    [result('A', '2026-05-01', LONG_ID)],
    [1],
  ],
  [
    'by its key when the identifier is new',
    [row('A', '2026-05-01', '7')],
    [result('A', '2026-05-01', '8')],
    [0],
  ],
  [
    'not by a key that two rows share',
    [row('A', '2026-05-01'), row('A', '2026-05-01'), row('B', '2026-05-01')],
    [result('B', '2026-05-01'), result('A', '2026-05-01')],
    [2, undefined],
  ],
  [
    'once only',
    [row('A', '2026-05-01')],
    [result('A', '2026-05-01'), result('A', '2026-05-01')],
    [0, undefined],
  ],
  [
    'as the last refusal with the last row',
    [row('A', '2026-05-01'), row('B', '2026-05-01')],
    [refusal, result('A', '2026-05-01')],
    [1, 0],
  ],
  ['not as one of two refusals', [row('A', ''), row('B', '')], [refusal, refusal], [undefined, undefined]],
  ['not as an accepted stranger', [row('A', '2026-05-01')], [{ code: '0' }], [undefined]],
])('pairs a result %s', (_how, rows, results, expected) => {
  const { pairs, unmatched } = pairUploadResults(results, rows, keyOf)
  // Looks results up by identity, which holds while no leftover refusal names another resident:
  // that one would come back as a new object.
  const partners = results.map((one) => pairs.find(({ result }) => result === one)?.sent)
  expect(partners).toEqual(expected.map((i) => (i === undefined ? undefined : rows[i])))
  expect(unmatched).toHaveLength(expected.filter((i) => i === undefined).length)
})

it('leaves to a refusal the record that no other result shows', () => {
  const rows = ['70', '82'].map((rate) => ({ ...row('A', '2026-05-01'), form: { rate } }))
  const visit = { certNumId: 'A', followupDate: '2026-05-01' }
  // The accepted result chooses first although it stands second: its rate takes the row with 70,
  // and the refusal gets 82.
  const results = [
    { code: '1', data: visit },
    { code: '0', data: { ...visit, id: '7', rate: '70' } },
  ]
  const { pairs } = pairUploadResults(results, rows, keyOf, true)
  expect(pairs.map(({ sent }) => sent.form.rate)).toEqual(['82', '70'])
})

it('keeps the order of new records that the results don’t tell apart', () => {
  const rows = [row('A', '2026-05-01'), row('A', '2026-05-01')]
  // Both rows are equally like the accepted result, so its index 1 decides and the refusal is left
  // with row 0.
  const results = [{ code: '1', ...result('A', '2026-05-01') }, result('A', '2026-05-01', '7')]
  const { pairs } = pairUploadResults(results, rows, keyOf, true)
  expect(pairs.map(({ sent }) => rows.indexOf(sent))).toEqual([0, 1])
})

it('takes a result for the record in its place only where none is missing', () => {
  const rows = [row('A', ''), row('B', '')]
  const accepted = { code: '0' }
  const pair = (results: (typeof accepted)[]) => pairUploadResults(results, rows, keyOf, true).pairs
  expect(pair([accepted, accepted]).map(({ sent }) => sent)).toEqual(rows)
  // One result for two rows skips pairing by place, and being accepted it can't be the leftover
  // refusal either.
  expect(pair([accepted])).toEqual([])
})

it('names nobody without an ID number', () => {
  expect(buildFollowUpBusinessKey('', '2026-05-01')).toBeUndefined()
  // An unreadable day leaves a key for the resident alone.
  expect(buildFollowUpBusinessKey('A', 'soon')).toBe('fu:A')
})
