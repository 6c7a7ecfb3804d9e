/** Writes into a stored visit without emptying or removing what the doctor didn't see. */
import { isEmptyFor } from '@/common/emptiness'
import { isRecord } from '@/common/values'
import type { FormRecord } from '@/forms/types'
import { isSame } from '@/records/versions'

const rowsOf = (list: unknown): FormRecord[] => (Array.isArray(list) ? list.filter(isRecord) : [])

const nameOf = ({ drugName, drugNames, foodName }: FormRecord) => drugName || drugNames || foodName

/** Takes the row out of the list that means the same drug or food: by the server's identifier, else by its name. */
function takeSame(rows: FormRecord[], row: FormRecord): FormRecord | undefined {
  const byId = rows.findIndex(
    ({ medicineId }) => medicineId && String(medicineId) === String(row.medicineId ?? ''),
  )
  const position = byId >= 0 ? byId : rows.findIndex((other) => nameOf(row) && nameOf(other) === nameOf(row))
  return position >= 0 ? rows.splice(position, 1)[0] : undefined
}

interface Lists {
  /** As the row in the database holds it. */
  stored: unknown
  /** As the doctor first saw it; nothing when it wasn't on the screen. */
  seen: unknown
  now: unknown
}

/** The list as it is to be stored, and which of the stored rows the doctor took out of it. */
export function joinRows({ stored, seen, now }: Lists): { rows: FormRecord[]; removed: FormRecord[] } {
  const left = rowsOf(stored)
  const kept = rowsOf(now).map((row) => ({ ...takeSame(left, row), ...row }))
  const wereSeen = rowsOf(seen)
  const removed = left.filter((row) => takeSame(wereSeen, row))
  return { rows: [...kept, ...left.filter((row) => !removed.includes(row))], removed }
}

/** The stored list with what was changed in another one since that was opened. */
export function joinChanges({ stored, seen, now }: Lists): ReturnType<typeof joinRows> {
  const before = rowsOf(seen)
  const left = rowsOf(now)
  const changed = left.filter((row) => !before.some((one) => isSame(one, row)))
  return joinRows({ stored, seen: before.filter((row) => !takeSame(left, row)), now: changed })
}

/**
 * The stored visit with what another source of that day has to say: what is empty there leaves the stored value alone.
 * The rows of the named lists are joined.
 */
export function joinVisit(stored: FormRecord, values: FormRecord, lists: readonly string[]): FormRecord {
  const given = Object.entries(values).filter(([, value]) => !isEmptyFor.required(value))
  const joined = lists.map((key) => [key, joinRows({ stored: stored[key], seen: [], now: values[key] }).rows])
  return { ...values, ...stored, ...Object.fromEntries(given), ...Object.fromEntries(joined) }
}
