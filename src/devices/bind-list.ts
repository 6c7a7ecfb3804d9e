/** The device types and their bound devices, at most one of each type, stored under "bindList". */
import { onScopeDispose, type Ref, shallowRef } from 'vue'
import { toRecords } from '@/common/values'
import { type BluetoothPeripheral, platform } from '@/platform'
import './events'
import type { BindListRow, DeviceType } from './types'

const STORAGE_KEY = 'bindList'

/** In the order in which the doctor sees them. The IDs still follow an earlier order. */
const DEFAULT_BIND_LIST_ROWS: readonly Readonly<BindListRow>[] = [
  { title: '脉搏血氧仪', bleMac: '', devType: 'PULSE-OXIMETER', id: 7 },
  { title: '血压计', bleMac: '', devType: 'Bioland-BPM', id: 1 },
  { title: '鱼跃血压计', bleMac: '', devType: 'YUWELL-BPM', id: 2 },
  { title: '身高/体重', bleMac: '', devType: 'SH', id: 3 },
  { title: '尿检', bleMac: '', devType: 'EMP-Ui', id: 4 },
  { title: '血糖仪', bleMac: '', devType: 'Bioland-BGM', id: 5 },
  { title: '温度计', bleMac: '', devType: 'Bioland-IT', id: 6 },
  { title: '慢阻肺设备', bleMac: '', devType: 'COPD-RESP', id: 8 },
]

export const defaultBindList = (): BindListRow[] => DEFAULT_BIND_LIST_ROWS.map((row) => ({ ...row }))

/** Returns an empty text for an unknown type. */
export const getTypeTitle = (devType: string): string =>
  DEFAULT_BIND_LIST_ROWS.find((row) => row.devType === devType)?.title ?? ''

function saveBindList(rows: BindListRow[]): void {
  platform.storage.set(STORAGE_KEY, rows)
  platform.events.emit('bindListChanged')
}

/** Adds rows for the types that older stored lists lack. All other rows stay unchanged. */
function addMissingTypes(storedRows: readonly BindListRow[]): BindListRow[] {
  const rows = [...storedRows]
  const addRowIfMissing = (devType: DeviceType, getPosition: () => number) => {
    if (rows.some((row) => row.devType === devType)) return
    const row = { title: getTypeTitle(devType), bleMac: '', devType, id: rows.length + 1 }
    rows.splice(getPosition(), 0, row)
  }
  addRowIfMissing(
    'YUWELL-BPM',
    () => rows.findIndex((row) => row.devType === 'Bioland-BPM') + 1 || rows.length,
  )
  addRowIfMissing('PULSE-OXIMETER', () => 0)
  addRowIfMissing('COPD-RESP', () => rows.length)
  return rows
}

export function readBindList(): BindListRow[] {
  const storedRows = toRecords<BindListRow>(platform.storage.get(STORAGE_KEY))
  return storedRows.length ? addMissingTypes(storedRows) : defaultBindList()
}

export const findBoundDevice = (devType: DeviceType): BindListRow | undefined =>
  readBindList().find((row) => row.devType === devType && row.bleMac)

/**
 * Binds the device to its type, or unbinds the type if no device is given. A different device resets the title that the
 * doctor had entered.
 */
export function setBoundDevice(devType: DeviceType, device?: BluetoothPeripheral): void {
  const rows = readBindList()
  const row = rows.find((candidate) => candidate.devType === devType)
  if (!row) return
  if (row.bleMac !== device?.id) row.title = getTypeTitle(devType)
  row.bleMac = device?.id ?? ''
  row.name = device?.name
  saveBindList(rows)
}

/** Sets the doctor's own name for a bound device. An empty one restores the default. */
export function renameBoundDevice(devType: DeviceType, title: string): void {
  const rows = readBindList()
  const row = rows.find((candidate) => candidate.devType === devType)
  if (!row) return
  row.title = title.trim() || getTypeTitle(devType)
  saveBindList(rows)
}

/** Returns the device types with their bound devices as a reactive list. */
export function useBindList(): Readonly<Ref<readonly BindListRow[]>> {
  const rows = shallowRef(readBindList())
  onScopeDispose(
    platform.events.on('bindListChanged', () => {
      rows.value = readBindList()
    }),
  )
  return rows
}
