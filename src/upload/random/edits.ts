/** What doctors and the office do with records: create, edit, move and delete them. */
import { generateLocalRowId } from '@/common/row-ids'
import { toRecords } from '@/common/values'
import { addModel, editRow } from '@/database/connection'
import { softDeleteModel } from '@/database/soft-delete'
import { parseRecord, type StoredRecord } from '@/records/stored-record'
import { isSameValue } from '@/records/versions'
import { toColumns } from '@/sync/download/to-rows'
import { EDITED_KEYS, getItemName, getItemNames, getSlotKey } from './kinds'
import {
  findRow,
  getForm,
  logEvent,
  type Row,
  readRows,
  type Simulation,
  type TypedValue,
} from './simulation'

const RESIDENT_ID_NUMBERS = ['330106195203080016', '33010619610914002X', '330106197011230030']

function trackTypedValue(simulation: Simulation, id: number, field: string, typedValue: TypedValue): void {
  logEvent(simulation, `types into ${id}`, { [field]: typedValue.value })
  const { typedValues } = simulation.tablet
  const typedValuesOfRow = typedValues.get(id) ?? new Map()
  typedValues.set(id, typedValuesOfRow.set(field, typedValue))
}

async function saveRecord(
  { downloadKind, table, isHousehold, random }: Simulation,
  form: StoredRecord,
  row?: Row,
  uploadStatus = '未上传',
): Promise<number> {
  const id = row?.id ?? generateLocalRowId()
  const { itemId, ...columns } = toColumns(table, form)
  const values = {
    ...columns,
    // As in the application, most edits of an uploaded household leave it "已上传".
    uploadStatus: isHousehold && row && random.happens(0.7) ? row.uploadStatus : uploadStatus,
    ...(downloadKind.entry.hasLastTime && { lastTime: Date.now() }),
  }
  if (row) await editRow(table, id, values)
  else await addModel(table, { ...values, id, ...(table === 'followUp' && { type: 1 }) })
  return id
}

/** Finds a resident and a day without a record on this tablet, if there are any left. */
async function findFreeSlot(simulation: Simulation): Promise<StoredRecord | undefined> {
  const { kind, random } = simulation
  const { residentKey, dayKey } = kind
  const localRecords = (await readRows(simulation)).flatMap((row) => [
    getForm(row),
    parseRecord(row.serverData) ?? {},
  ])
  const usedSlots = localRecords.map((form) => getSlotKey(kind, form))
  const freeSlots = RESIDENT_ID_NUMBERS.flatMap((idNumber) =>
    ['2026-05-01', '2026-05-02'].map((date) => ({
      [residentKey]: idNumber,
      ...(dayKey && { [dayKey]: date }),
    })),
  ).filter((slot) => !usedSlots.includes(getSlotKey(kind, slot)))
  return freeSlots.length ? random.pick(freeSlots) : undefined
}

export async function createRecord(simulation: Simulation): Promise<void> {
  const { kind, isHousehold, tablet } = simulation
  const slot = await findFreeSlot(simulation)
  if (!slot) return
  const originId = `${tablet.name}${++simulation.lastUniqueNumber}`
  const id = await saveRecord(simulation, {
    ...{ ...kind.blank, ...slot, originId, residentName: '王秀英' },
    ...(isHousehold && {
      houseNum: `H${originId}`,
      familyMemberList: [{ certNumId: slot[kind.residentKey] }],
      contractFormList: [],
    }),
  })
  await editRecord(simulation, (await findRow(simulation, id))!)
}

/** Changes or empties a value, or adds or removes an item of a list. */
export async function editRecord(simulation: Simulation, row: Row): Promise<void> {
  const { happens, pick } = simulation.random
  const listKey = pick(simulation.listKeys)
  const text = `note ${++simulation.lastUniqueNumber}`
  if (happens(0.6)) return editValue(simulation, row, text)
  // Members are only removed from households that the server knows: a colleague's new household may have the same
  // ones.
  const canRemoveItem =
    getItemNames(getForm(row), listKey).length && (row.itemId || listKey !== 'familyMemberList')
  if (canRemoveItem && happens(0.3)) return removeItem(simulation, row, listKey)
  return addItem(simulation, row, listKey, text)
}

async function editValue(simulation: Simulation, row: Row, text: string): Promise<void> {
  const { happens, pick } = simulation.random
  const form = getForm(row)
  const field = pick(EDITED_KEYS)
  const isEmptied = happens(0.25) && form[field]
  const value = isEmptied ? '' : field === 'photo' ? `data:${text}` : text
  trackTypedValue(simulation, row.id, field, { value, formerValue: form[field] })
  await saveRecord(simulation, { ...form, [field]: value }, row)
}

async function removeItem(simulation: Simulation, row: Row, listKey: string): Promise<void> {
  const form = getForm(row)
  const removedItemName = simulation.random.pick(getItemNames(form, listKey))
  trackTypedValue(simulation, row.id, removedItemName, { value: false, listKey })
  const remainingItems = toRecords(form[listKey]).filter((one) => getItemName(one) !== removedItemName)
  await saveRecord(simulation, { ...form, [listKey]: remainingItems }, row)
}

async function addItem(simulation: Simulation, row: Row, listKey: string, text: string): Promise<void> {
  const form = getForm(row)
  const addedItem =
    listKey === 'contractFormList'
      ? {
          signaTime: `2026-05-10 08:00:${++simulation.lastUniqueNumber}`,
          modStat: '2',
          contractItemList: [],
        }
      : { [listKey === 'familyMemberList' ? 'certNumId' : 'drugName']: text }
  trackTypedValue(simulation, row.id, getItemName(addedItem), { value: true, listKey })
  await saveRecord(simulation, { ...form, [listKey]: [addedItem, ...toRecords(form[listKey])] }, row)
}

/** Corrects the resident or the day of a record. */
export async function moveRecord(simulation: Simulation, row: Row): Promise<void> {
  const { kind, server } = simulation
  const slot = await findFreeSlot(simulation)
  if (!slot) return
  // The server keeps only one archive per resident.
  const hasArchiveOnServer =
    !kind.dayKey &&
    [...server.records.values()].some((one) => getSlotKey(kind, one) === getSlotKey(kind, slot))
  if (hasArchiveOnServer) return
  const form = getForm(row)
  const lastServerRecord = parseRecord(row.serverData)
  for (const [field, value] of Object.entries(slot)) {
    if (isSameValue(form[field], value)) continue
    // A value that equals the server's is no change, so a colleague's correction may replace it.
    const hasArrived = isSameValue(lastServerRecord?.[field], value)
    trackTypedValue(simulation, row.id, field, { value, formerValue: form[field], hasArrived })
  }
  await saveRecord(simulation, { ...form, ...slot }, row)
}

export async function deleteRecord(simulation: Simulation, { id, itemId }: Row): Promise<void> {
  const { table, tablet } = simulation
  await softDeleteModel(table, 'id = ?', undefined, [id])
  tablet.typedValues.delete(id)
  tablet.hasDeletedRecords = true
  // A new record for the same resident and day may replace it on the server.
  tablet.seenRecords.delete(String(itemId))
  logEvent(simulation, `deletes ${id}`)
}

/** The office deletes a record, creates it again with another identifier, or adds a second household of its head. */
export function changeOnServer(simulation: Simulation, { id, originId, ...record }: StoredRecord): void {
  const { isHousehold, originIdsDeletedByOffice, random, server } = simulation
  if (isHousehold && random.happens(0.3)) {
    const uniqueNumber = ++simulation.lastUniqueNumber
    server.storeRecord({ ...record, originId: `O${uniqueNumber}`, houseNum: `H${uniqueNumber}` })
    return
  }
  server.records.delete(String(id))
  originIdsDeletedByOffice.add(originId)
  if (isHousehold && random.happens(0.5)) server.storeRecord({ ...record, originId })
}

/** Earlier versions lost the server's identifier, or stored it only in the form. */
export async function saveRecordsLikeEarlierVersions(simulation: Simulation): Promise<void> {
  const { kind, random, server } = simulation
  const { residentKey, dayKey } = kind
  for (const idNumber of RESIDENT_ID_NUMBERS) {
    if (!random.happens(0.3)) continue
    const uniqueNumber = ++simulation.lastUniqueNumber
    const { id, ...form } = server.storeRecord({
      ...{ ...kind.blank, [residentKey]: idNumber, ...(dayKey && { [dayKey]: '2026-04-30' }) },
      ...{ originId: `O${uniqueNumber}`, houseNum: `H${uniqueNumber}` },
    })
    await saveRecord(simulation, random.happens(0.5) ? { ...form, id } : form, undefined, '已上传')
  }
}
