import { isBlank } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import type { UploadKind } from '../types'

/** Those that say something: an empty value never takes the place of a known one. */
export const pickGiven = (record: StoredRecord, fields: readonly string[]): StoredRecord =>
  Object.fromEntries(fields.flatMap((field) => (isBlank(record[field]) ? [] : [[field, record[field]]])))

/** What the server gives a record, and who entered it there. A refusal says nothing about that. */
export const takeFields =
  (...fields: string[]): UploadKind['takeOver'] =>
  (server, _sent, isRefused) => ({
    ...pickGiven(server, fields),
    ...(!isRefused && { inputter: server.inputter ?? '', inputterId: server.inputterId ?? '' }),
  })
