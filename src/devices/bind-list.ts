/** The bound devices: one place for each kind, kept under "bindList". */
import { onScopeDispose, type Ref, shallowRef } from 'vue'
import { toRecords } from '@/common/values'
import { type BluetoothPeripheral, platform } from '@/platform'
import './events'
import type { BindListRow, DeviceType } from './types'

const KEY = 'bindList'

/** In the order in which the doctor sees them. The ids are older than the order. */
const DEFAULT_ROWS: readonly Readonly<BindListRow>[] = [
  { title: '脉搏血氧仪', bleMac: '', devType: 'PULSE-OXIMETER', id: 7 },
  { title: '血压计', bleMac: '', devType: 'Bioland-BPM', id: 1 },
  { title: '鱼跃血压计', bleMac: '', devType: 'YUWELL-BPM', id: 2 },
  { title: '身高/体重', bleMac: '', devType: 'SH', id: 3 },
  { title: '尿检', bleMac: '', devType: 'EMP-Ui', id: 4 },
  { title: '血糖仪', bleMac: '', devType: 'Bioland-BGM', id: 5 },
  { title: '温度计', bleMac: '', devType: 'Bioland-IT', id: 6 },
  { title: '慢阻肺设备', bleMac: '', devType: 'COPD-RESP', id: 8 },
]

export const defaultBindList = (): BindListRow[] => DEFAULT_ROWS.map((row) => ({ ...row }))

/** Empty for a code that nobody knows. */
export const getTypeTitle = (devType: string): string =>
  DEFAULT_ROWS.find((row) => row.devType === devType)?.title ?? ''

function save(rows: BindListRow[]): void {
  platform.storage.set(KEY, rows)
  platform.events.emit('bindListChanged')
}

/** Lists from before these kinds existed get a place for them; everything else in a list stays as it is. */
function withNewerKinds(stored: readonly BindListRow[]): BindListRow[] {
  const rows = [...stored]
  const add = (devType: DeviceType, position: () => number) => {
    if (rows.some((row) => row.devType === devType)) return
    const row = { title: getTypeTitle(devType), bleMac: '', devType, id: rows.length + 1 }
    rows.splice(position(), 0, row)
  }
  add('YUWELL-BPM', () => rows.findIndex((row) => row.devType === 'Bioland-BPM') + 1 || rows.length)
  add('PULSE-OXIMETER', () => 0)
  add('COPD-RESP', () => rows.length)
  return rows
}

export function readBindList(): BindListRow[] {
  const stored = toRecords<BindListRow>(platform.storage.get(KEY))
  return stored.length ? withNewerKinds(stored) : defaultBindList()
}

export const findBoundDevice = (devType: DeviceType): BindListRow | undefined =>
  readBindList().find((row) => row.devType === devType && row.bleMac)

/**
 * Without a device the place is empty again. The doctor's name for a device goes with it. Changes only this place,
 * whatever else has been bound meanwhile.
 */
export function setBoundDevice(devType: DeviceType, device?: BluetoothPeripheral): void {
  const rows = readBindList()
  const row = rows.find((candidate) => candidate.devType === devType)
  if (!row) return
  if (row.bleMac !== device?.id) row.title = getTypeTitle(devType)
  row.bleMac = device?.id ?? ''
  row.name = device?.name
  save(rows)
}

/** The doctor's own name for a bound device. An empty one takes it back. */
export function renameBoundDevice(devType: DeviceType, title: string): void {
  const rows = readBindList()
  const row = rows.find((candidate) => candidate.devType === devType)
  if (!row) return
  row.title = title.trim() || getTypeTitle(devType)
  save(rows)
}

/** The list for a view, which follows every change. */
export function useBindList(): Readonly<Ref<readonly BindListRow[]>> {
  const rows = shallowRef(readBindList())
  onScopeDispose(
    platform.events.on('bindListChanged', () => {
      rows.value = readBindList()
    }),
  )
  return rows
}
