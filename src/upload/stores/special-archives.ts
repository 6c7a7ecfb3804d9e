/** The stored lists of special archives, which stay there until the server accepts them. */

import {
  markSpecialArchivesSent,
  readSpecialArchives,
  type SpecialArchiveKey,
  updateSpecialArchives,
} from '@/database/special-archives'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, isFailItem } from '../results/results'
import type { RecordStore } from '../types'

/** Reasons are written by uploads, so they don't count as an edit. */
const omitReason = ({ reason: _reason, ...content }: Record<string, unknown>) => content

export function createSpecialArchiveStore(key: SpecialArchiveKey): RecordStore {
  return {
    countWaiting: async () => readSpecialArchives(key).length,

    // Refused archives stay in the list, so `countWaiting` includes them.
    findRefused: async () => [],

    async read(ids) {
      const idNumbers = new Set(ids.map(String))
      return readSpecialArchives(key)
        .filter(({ certNumId }) => idNumbers.has(String(certNumId)))
        .map((entry) => ({ row: { ...entry, id: String(entry.certNumId) }, form: entry }))
    },

    async setReasons(rows) {
      const reasonsById = new Map(rows.map(({ row, reason }) => [row.id, reason]))
      updateSpecialArchives(key, (entry) => {
        const reason = reasonsById.get(String(entry.certNumId))
        return reason === undefined ? entry : { ...entry, reason }
      })
    },

    /** Removes accepted archives from the list, except those that were edited after they were sent. */
    async write(_kind, results) {
      const resultsById = new Map(results.map((matchedResult) => [matchedResult.sent.id, matchedResult]))
      const acceptedResults = results.filter(({ result }) => !isFailItem(result))
      markSpecialArchivesSent(
        key,
        acceptedResults.map(({ sent }) => sent.id),
      )
      updateSpecialArchives(key, (entry) => {
        const matchedResult = resultsById.get(String(entry.certNumId))
        if (!matchedResult || !deepEqual(omitReason(matchedResult.sent.form), omitReason(entry))) return entry
        if (!isFailItem(matchedResult.result)) return undefined
        return { ...entry, reason: extractUploadFailMsg(matchedResult.result), uploadStatusTxt: '未上传' }
      })
      return []
    },
  }
}
