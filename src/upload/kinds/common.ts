import { isBlank, recordsOf } from '@/common/values'
import type { StoredRecord } from '@/records/stored'
import type { UploadKind } from '../types'

/** Those that say something: an empty value never takes the place of a known one. */
export const pickGiven = (record: StoredRecord, fields: readonly string[]): StoredRecord =>
  Object.fromEntries(fields.flatMap((field) => (isBlank(record[field]) ? [] : [[field, record[field]]])))

/** A list that is empty on the server is empty here, too. One that isn't there says nothing, nor does a refusal. */
const isLost = (known: unknown, given: unknown, isRefused: boolean) =>
  recordsOf(known).length > 0 && !recordsOf(given).length && (isRefused || !Array.isArray(given))

/** What the server gives a record, and who entered it there. A refusal says nothing about that. */
export const takeFields =
  (...fields: string[]): UploadKind['takeOver'] =>
  (server, { form }, isRefused) => ({
    ...pickGiven(
      server,
      fields.filter((field) => !isLost(form[field], server[field], isRefused)),
    ),
    ...(!isRefused && { inputter: server.inputter ?? '', inputterId: server.inputterId ?? '' }),
  })
