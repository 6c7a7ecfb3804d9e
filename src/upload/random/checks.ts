/** What must hold after each step: no change is lost, no record duplicated, and no colleague's value overwritten. */
import { expect } from 'vitest'
import { restoreFromLogs } from '@/database/recovery'
import type { StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { EDITED_KEYS, getItemNames, getSlotKey } from './kinds'
import { getForm, readRows, type Simulation, type Tablet, type TypedValue } from './simulation'

/** Whether the record still contains what the doctor has entered. */
export function isTypedValueKept(form: StoredRecord, field: string, typedValue: TypedValue): boolean {
  const { value, formerValue, listKey } = typedValue
  if (listKey) return getItemNames(form, listKey).includes(field) === value
  // A colleague may have filled a field that the doctor had emptied.
  return value === '' ? !isSameValue(form[field], formerValue) : isSameValue(form[field], value)
}

export async function checkTypedValues(simulation: Simulation): Promise<void> {
  const rows = await readRows(simulation)
  for (const [id, typedValues] of simulation.tablet.typedValues) {
    const row = rows.find((one) => one.id === id)
    expect(row, `the record ${id} that was changed here`).toBeDefined()
    for (const [field, typedValue] of typedValues) {
      if (!typedValue.hasArrived && !isTypedValueKept(getForm(row!), field, typedValue))
        expect(getForm(row!), `${field} as it was typed`).toMatchObject({ [field]: typedValue })
    }
  }
}

export function checkUploadedRecord(
  simulation: Simulation,
  rowId: number,
  form: StoredRecord,
  replacedRecord?: StoredRecord,
): void {
  const typedValues = simulation.tablet.typedValues.get(rowId) ?? new Map<string, TypedValue>()
  for (const typedValue of typedValues.values()) typedValue.hasArrived = true
  if (replacedRecord) checkReplacedRecord(simulation, typedValues, form, replacedRecord)
  else checkNewRecord(simulation, form)
}

function checkNewRecord(simulation: Simulation, { originId }: StoredRecord): void {
  const { originIdsDeletedByOffice, originIdsMovedByColleague, server } = simulation
  if (originIdsDeletedByOffice.has(originId) || originIdsMovedByColleague.has(originId)) return
  const duplicate = [...server.records.values()].find((one) => one.originId === originId)
  expect(duplicate, 'the same record on the server').toBeUndefined()
}

/** An upload must not overwrite values that its doctor has seen and not changed. */
function checkReplacedRecord(
  { kind, listKeys, originIdsMovedByColleague, tablet }: Simulation,
  typedValues: Map<string, TypedValue>,
  form: StoredRecord,
  replacedRecord: StoredRecord,
): void {
  const isMoved = getSlotKey(kind, replacedRecord) !== getSlotKey(kind, form)
  if (isMoved && !String(form.originId).startsWith(tablet.name)) originIdsMovedByColleague.add(form.originId)
  // Without the identifier, the server replaces any archive of the resident, even one that this doctor hasn't seen.
  const hasServerId = [form.id, form.itemId].includes(replacedRecord.id)
  const seenRecord = (hasServerId && tablet.seenRecords.get(String(replacedRecord.id))) || {}
  for (const field of EDITED_KEYS) {
    const value = replacedRecord[field]
    if (value && !typedValues.has(field) && isSameValue(seenRecord[field], value))
      expect(form[field], `${field} on the server`).toEqual(value)
  }
  for (const listKey of listKeys) {
    const seenItemNames = getItemNames(seenRecord, listKey)
    const expectedItems = getItemNames(replacedRecord, listKey).filter(
      (one) => !typedValues.has(one) && seenItemNames.includes(one),
    )
    expect(getItemNames(form, listKey), `${listKey} on the server`).toEqual(
      expect.arrayContaining(expectedItems),
    )
  }
}

/** Each record of the server must be on the tablet once, with the server's values where the doctor has changed none. */
export async function checkDownloadedRecords(simulation: Simulation): Promise<void> {
  const { kind, server, tablet } = simulation
  const rows = await readRows(simulation)
  for (const record of server.getVisibleRecords()) {
    const matchingRows = rows.filter(({ itemId }) => String(itemId) === record.id)
    // The doctor may have uploaded a second archive, which replaces the first one on the server.
    if (kind.name === 'profile' && matchingRows.length > 1) continue
    expect(matchingRows.map(getForm), 'rows of one record').toHaveLength(1)
    const form = getForm(matchingRows[0]!)
    const typedValues = tablet.typedValues.get(matchingRows[0]!.id)
    for (const field of EDITED_KEYS) {
      if (typedValues?.has(field) || field === 'photo') continue
      if (!isSameValue(form[field], record[field]))
        expect(form, `${field} of the server`).toMatchObject(record)
    }
  }
}

export async function checkJournal({ hasDeletedRecords }: Tablet): Promise<void> {
  const { results } = await restoreFromLogs()
  const recoveredRows = results.filter(({ status }) => status === 'inserted' || status === 'incomplete')
  // The journal may restore a deleted record once a clean-up has removed its row.
  if (!hasDeletedRecords) expect(recoveredRows, 'what the journal takes for lost').toEqual([])
}
