/** Special archives wait in lists in storage until the server has taken them. */

import {
  changeSpecialArchives,
  markSpecialArchivesSent,
  readSpecialArchives,
  type SpecialArchiveKey,
} from '@/database/special-archives'
import { deepEqual } from '@/sync/merge/compare'
import { extractUploadFailMsg, isFailItem } from '../answers/results'
import type { RecordStore } from '../types'

/** The reason is the upload's own note. */
const contentOf = ({ reason: _reason, ...content }: Record<string, unknown>) => content

export function createStorageListStore(key: SpecialArchiveKey): RecordStore {
  return {
    countWaiting: async () => readSpecialArchives(key).length,

    // They go on waiting among the others.
    findRefused: async () => [],

    async read(ids) {
      const wanted = new Set(ids.map(String))
      return readSpecialArchives(key)
        .filter(({ certNumId }) => wanted.has(String(certNumId)))
        .map((entry) => ({ row: { ...entry, id: String(entry.certNumId) }, form: entry }))
    },

    async setReasons(rows) {
      const reasons = new Map(rows.map(({ row, reason }) => [row.id, reason]))
      changeSpecialArchives(key, (entry) => {
        const reason = reasons.get(String(entry.certNumId))
        return reason === undefined ? entry : { ...entry, reason }
      })
    },

    /** Accepted archives leave the list, except those that were changed since they were sent. */
    async write(_kind, answers) {
      const byId = new Map(answers.map((answer) => [answer.sent.id, answer]))
      const accepted = answers.filter(({ result }) => !isFailItem(result))
      markSpecialArchivesSent(
        key,
        accepted.map(({ sent }) => sent.id),
      )
      changeSpecialArchives(key, (entry) => {
        const answer = byId.get(String(entry.certNumId))
        if (!answer || !deepEqual(contentOf(answer.sent.form), contentOf(entry))) return entry
        if (!isFailItem(answer.result)) return undefined
        return { ...entry, reason: extractUploadFailMsg(answer.result), uploadStatusTxt: '未上传' }
      })
      return []
    },
  }
}
