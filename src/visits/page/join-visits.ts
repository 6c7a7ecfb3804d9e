/** Writes into a stored visit without emptying or removing what the doctor didn't see. */
import { isEmptyFor } from '@/common/emptiness'
import { isRecord } from '@/common/values'
import type { FormRecord } from '@/forms/types'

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

/**
 * The stored visit with what another one has to say: what is empty there leaves the stored value alone, and so does what
 * a blank visit holds, too. The rows of the named lists are joined.
 */
export function joinVisit(
  stored: FormRecord,
  values: FormRecord,
  lists: readonly string[],
  blank: FormRecord = {},
): FormRecord {
  const given = Object.entries(values).filter(
    ([key, value]) => !isEmptyFor.required(value) && value !== blank[key],
  )
  const joined = lists.map((key) => [key, joinRows({ stored: stored[key], seen: [], now: values[key] }).rows])
  return { ...values, ...stored, ...Object.fromEntries(given), ...Object.fromEntries(joined) }
}
