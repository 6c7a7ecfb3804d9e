/** Every kind of device that can be connected: what speaks to it, how it is recognised and how it is looked for. */
import type { BluetoothRequest } from '@/platform'
import { BLOOD_PRESSURE_UUIDS, bp, MONITOR_CHANNEL_UUIDS } from './blood-pressure/driver'
import { BATTERY_SERVICE } from './gatt'
import type { ManagedDriver } from './link/driver'
import { createReconnect, type Reconnect, type ReconnectPolicy } from './link/reconnect'
import { OXIMETER_SERVICES, oxi } from './oximeter/driver'
import { copd, SPIROMETER_SERVICE } from './spirometer/driver'
import {
  GLUCOSE_METER_UUIDS,
  glucoseMeter,
  pressureMonitor,
  SCALE_UUIDS,
  scale,
  THERMOMETER_UUIDS,
  thermometer,
} from './standard/drivers'
import type { ConnectableType } from './types'

export interface Kind {
  driver: ManagedDriver
  reconnect: Reconnect
  /** The names of its devices, when it isn't for those of all makers. */
  brand?: RegExp
  /** What such devices announce of themselves: services, and beginnings of names. */
  signs: Pick<BluetoothRequest, 'services' | 'names'>
}

const MONITOR_BRAND = /鱼跃|YE666|YUWELL/i
const OXIMETER_BRAND = /PC-?60F|WELLUE|VIATOM|CONTEC|CMS50|O2RING|PULSOX|血氧|OXYMETER|SPO2/i
const SPIROMETER_BRAND = /呼吸家|HUXI|HXJ|RESP|COPD|慢阻肺|^[AB]\d{9}$/i

/** Some spirometers are called only by their number: A or B and nine digits. */
const NUMBERED = ['A', 'B'].flatMap((letter) => Array.from({ length: 10 }, (_, digit) => `${letter}${digit}`))

/** These measure within seconds and switch themselves off, so they are looked for while somebody waits. */
const BRIEF: ReconnectPolicy = { pageScan: 20_000, pageMisses: 60, onDemand: true }

const kind = (driver: ManagedDriver, policy: ReconnectPolicy, signs: Kind['signs']): Kind => ({
  driver,
  reconnect: createReconnect(driver, policy),
  brand: policy.brand,
  signs,
})

export const devicesByType: Readonly<Record<ConnectableType, Kind>> = {
  'PULSE-OXIMETER': kind(
    oxi,
    { brand: OXIMETER_BRAND, pageScan: 20_000, pageMisses: 90 },
    {
      services: OXIMETER_SERVICES,
      names: ['PC-60F', 'PC60F', 'Wellue', 'Viatom', 'CONTEC', 'CMS50', 'O2Ring', 'PULSOX', '血氧', 'SpO2'],
    },
  ),
  'Bioland-BPM': kind(pressureMonitor, BRIEF, {
    services: [BLOOD_PRESSURE_UUIDS.service],
    names: ['Bioland', '血压', 'BP'],
  }),
  'YUWELL-BPM': kind(
    bp,
    { brand: MONITOR_BRAND, pageScan: 8_000, pageMisses: 3 },
    { services: [BLOOD_PRESSURE_UUIDS.service], names: ['鱼跃', 'YE666', 'YUWELL', 'Yuwell'] },
  ),
  SH: kind(scale, BRIEF, { services: [SCALE_UUIDS.service] }),
  'Bioland-BGM': kind(glucoseMeter, BRIEF, { services: [GLUCOSE_METER_UUIDS.service] }),
  'Bioland-IT': kind(thermometer, BRIEF, { services: [THERMOMETER_UUIDS.service] }),
  'COPD-RESP': kind(
    copd,
    { brand: SPIROMETER_BRAND, pageScan: 12_000, pageMisses: 60, onDemand: true },
    {
      services: [SPIROMETER_SERVICE],
      names: ['呼吸家', 'HUXI', 'HXJ', 'RESP', 'COPD', '慢阻肺', ...NUMBERED],
    },
  ),
}

/** A browser shows only those services of a device that were named when it was chosen. */
export const ALL_SERVICES: readonly string[] = [
  ...new Set([
    ...Object.values(devicesByType).flatMap(({ signs }) => signs.services ?? []),
    MONITOR_CHANNEL_UUIDS.service,
    BATTERY_SERVICE,
  ]),
]
