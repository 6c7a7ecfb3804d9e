/** All types of devices that can be connected, with their drivers, brands and search policies. */
import type { DeviceSelectionOptions } from '@/platform'
import { BLOOD_PRESSURE_UUIDS, bp, MONITOR_CHANNEL_UUIDS } from './blood-pressure/driver'
import type { ManagedDriver } from './connection/driver'
import { createReconnector, type Reconnector, type ReconnectPolicy } from './connection/reconnect'
import { BATTERY_SERVICE } from './gatt'
import { OXIMETER_SERVICE_UUIDS, oxi } from './oximeter/driver'
import { copd, SPIROMETER_SERVICE_UUID } from './spirometer/driver'
import {
  bloodPressureMonitor,
  GLUCOSE_METER_UUIDS,
  glucoseMeter,
  SCALE_UUIDS,
  THERMOMETER_UUIDS,
  thermometer,
  weighingScale,
} from './standard/drivers'
import type { ConnectableDeviceType } from './types'

export interface SupportedDevice {
  driver: ManagedDriver
  reconnector: Reconnector
  /** Matches the names of the brand's devices. Undefined if the type covers all brands. */
  brand?: RegExp
  /** Filter for the browser's dialog: services and name prefixes that such devices advertise. */
  dialogFilter: Pick<DeviceSelectionOptions, 'services' | 'names'>
}

const BLOOD_PRESSURE_MONITOR_NAME_PATTERN = /鱼跃|YE666|YUWELL/i
const OXIMETER_NAME_PATTERN = /PC-?60F|WELLUE|VIATOM|CONTEC|CMS50|O2RING|PULSOX|血氧|OXYMETER|SPO2/i
const SPIROMETER_NAME_PATTERN = /呼吸家|HUXI|HXJ|RESP|COPD|慢阻肺|^[AB]\d{9}$/i

/**
 * Some spirometers are named only by their serial number, A or B and nine digits. The browser's dialog can filter only
 * by the beginning of a name.
 */
const SERIAL_NUMBER_PREFIXES = ['A', 'B'].flatMap((letter) =>
  Array.from({ length: 10 }, (_, digit) => `${letter}${digit}`),
)

/**
 * Devices that measure within seconds and switch themselves off are searched for only while a page or the doctor needs
 * them.
 */
const ON_DEMAND_POLICY: ReconnectPolicy = { pageScanMs: 20_000, pageMissLimit: 60, onDemand: true }

const createSupportedDevice = (
  driver: ManagedDriver,
  policy: ReconnectPolicy,
  dialogFilter: SupportedDevice['dialogFilter'],
): SupportedDevice => ({
  driver,
  reconnector: createReconnector(driver, policy),
  brand: policy.brand,
  dialogFilter,
})

export const devicesByType: Readonly<Record<ConnectableDeviceType, SupportedDevice>> = {
  'PULSE-OXIMETER': createSupportedDevice(
    oxi,
    { brand: OXIMETER_NAME_PATTERN, pageScanMs: 20_000, pageMissLimit: 90 },
    {
      services: OXIMETER_SERVICE_UUIDS,
      names: ['PC-60F', 'PC60F', 'Wellue', 'Viatom', 'CONTEC', 'CMS50', 'O2Ring', 'PULSOX', '血氧', 'SpO2'],
    },
  ),
  'Bioland-BPM': createSupportedDevice(bloodPressureMonitor, ON_DEMAND_POLICY, {
    services: [BLOOD_PRESSURE_UUIDS.service],
    names: ['Bioland', '血压', 'BP'],
  }),
  'YUWELL-BPM': createSupportedDevice(
    bp,
    { brand: BLOOD_PRESSURE_MONITOR_NAME_PATTERN, pageScanMs: 8_000, pageMissLimit: 3 },
    { services: [BLOOD_PRESSURE_UUIDS.service], names: ['鱼跃', 'YE666', 'YUWELL', 'Yuwell'] },
  ),
  SH: createSupportedDevice(weighingScale, ON_DEMAND_POLICY, { services: [SCALE_UUIDS.service] }),
  'Bioland-BGM': createSupportedDevice(glucoseMeter, ON_DEMAND_POLICY, {
    services: [GLUCOSE_METER_UUIDS.service],
  }),
  'Bioland-IT': createSupportedDevice(thermometer, ON_DEMAND_POLICY, {
    services: [THERMOMETER_UUIDS.service],
  }),
  'COPD-RESP': createSupportedDevice(
    copd,
    { brand: SPIROMETER_NAME_PATTERN, pageScanMs: 12_000, pageMissLimit: 60, onDemand: true },
    {
      services: [SPIROMETER_SERVICE_UUID],
      names: ['呼吸家', 'HUXI', 'HXJ', 'RESP', 'COPD', '慢阻肺', ...SERIAL_NUMBER_PREFIXES],
    },
  ),
}

/** Browsers allow access only to services that were listed when the doctor selected the device. */
export const ALL_SERVICE_UUIDS: readonly string[] = [
  ...new Set([
    ...Object.values(devicesByType).flatMap(({ dialogFilter }) => dialogFilter.services ?? []),
    MONITOR_CHANNEL_UUIDS.service,
    BATTERY_SERVICE,
  ]),
]
