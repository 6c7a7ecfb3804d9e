/**
 * Measuring devices. Pages use:
 *
 * - `useReadings(devTypes, onReading)` in `use-readings.ts` to receive readings, and to learn whether each certainly
 *   belongs to the page's resident. `useLungTests(onTest)` does the same for the spirometer. Both search for the devices
 *   while the page is shown. `useDeviceSearch(devTypes)` only searches.
 * - `useDeviceConnection(devType)` in `use-device-connection.ts` to show the connection state of a device, and to
 *   connect it.
 * - `useBindList()` in `bind-list.ts` to list the bound devices, and `askForDevice`, `bindDevice` and `unbindDevice` in
 *   `binding.ts` to change them.
 * - `bp`, `oxi` and `copd` in `blood-pressure/driver.ts`, `oximeter/driver.ts` and `spirometer/driver.ts` for what these
 *   three devices offer besides readings.
 *
 * `connection/` contains what all types share: connecting (`driver.ts`), reconnecting (`reconnect.ts`) and the
 * connection state. Each type adds a parser (`frames.ts`), a driver (`driver.ts`) and an entry in
 * `supported-devices.ts`. `measurement-times.ts` determines when a reading was measured, because devices may send it
 * late or twice.
 */

/** Codes of the device types, stored in the list of bound devices and contained in readings. */
export type DeviceType =
  | 'PULSE-OXIMETER'
  | 'Bioland-BPM'
  | 'YUWELL-BPM'
  | 'SH'
  | 'EMP-Ui'
  | 'Bioland-BGM'
  | 'Bioland-IT'
  | 'COPD-RESP'

/** All types but urine analysers, which have no open protocol. */
export type ConnectableDeviceType = Exclude<DeviceType, 'EMP-Ui'>

/** A device type with its bound device. Stored under "bindList" in the order in which the doctor sees the types. */
export interface BindListRow {
  /** Shown to the doctor: "血糖仪", or the name that the doctor gave to the bound device. */
  title: string
  /** ID of the bound device, empty if there is none. Don't show it to the doctor: `name` is readable. */
  bleMac: string
  devType: DeviceType
  id: number
  /** The name that the bound device reports, such as "YE666". Some report none. */
  name?: string
}

/** A device that the doctor has selected but not bound yet. */
export interface FoundDeviceRow {
  bleMac: string
  /** May differ from the requested type, because the browser's dialog also lists similar devices. */
  devType: ConnectableDeviceType
  title: string
  /** The name that the device reports, or an empty text. */
  broadcastName: string
}

export type ConnectionStatus =
  'unbound' | 'connected' | 'connecting' | 'searching' | 'reconnecting' | 'disconnected'

/** The connection state of a device type as the doctor sees it. */
export interface BleUiState {
  state: ConnectionStatus
  /** The state as text, often with details: "未连接，30s 后重试". */
  text: string
  /**
   * The doctor has asked for the device, and the search goes on without long pauses. Views then offer a button to stop
   * it.
   */
  retryMode: boolean
}

/** Everything that a view shows of a device type. Reactive. */
export interface DeviceConnection extends Readonly<BleUiState> {
  /** "血糖仪", or the name that the doctor gave to the device. */
  readonly title: string
  readonly bound: boolean
  /** The name that the bound device reports, or an empty text. */
  readonly name: string
  /** In percent. Null without a connection, or if the device doesn't report it. */
  readonly battery: number | null
  /** Searches for the bound device without long pauses for three minutes. */
  seek(): void
  /**
   * Like `seek`, but opens the browser's dialog if the browser has forgotten the device. Call it right after a tap,
   * because the browser requires one.
   */
  reconnect(): Promise<void>
  /** Stops the search of `seek` and `reconnect`. An established connection stays open. */
  stop(): void
  /** Closes the connection and stops searching. The device stays bound. */
  disconnect(): void
}

/** The connection state as the driver sees it. */
export interface DriverState {
  connected: boolean
  /** The device has accepted the subscription to its measurements. */
  subscribed: boolean
  connecting: boolean
  /** ID of the current or last device, empty before the first. */
  deviceId: string
  name: string
  statusDetail: string
  /** 0 to 100, null until the device has reported it. */
  battery: number | null
  /** When the device was connected, in ms, or 0. */
  connectedAt: number
}

/** Functions of all drivers. Pages rarely need them, because bound devices are connected automatically. */
export interface DeviceDriver {
  getState(): DriverState
  /** True once the device has accepted the subscription to its measurements. */
  isConnected(): boolean
  /**
   * Returns true once the device has accepted the subscription to its measurements, and false if the attempt was ended
   * before. A second call for the same device returns the same promise. Error messages are meant for the doctor.
   */
  connect(deviceId: string, name?: string, timeout?: number): Promise<boolean>
  /** Closes the connection, without reconnecting. */
  disconnect(): void
  /** Sets the text that the doctor reads as the connection state while the device isn't connected. */
  setStatusDetail(text: string): void
  /** Reads the battery level into the state. */
  refreshBattery(): Promise<void>
}

interface BloodPressureValues {
  /** Systolic and diastolic pressure in whole mmHg, even if the device is set to kPa. */
  highPressure: number
  lowPressure: number
  /** In beats per minute. */
  heart?: number
  meanArterial?: number
  /** Disturbances of the measurement, as texts for the doctor: "测量中身体移动". The values are valid all the same. */
  issues: string[]
}

interface OximeterValues {
  /** Oxygen saturation in percent. */
  spo2?: number
  /** In beats per minute. */
  pr?: number
  /** Perfusion index. */
  pi?: number
}

/** The values that each device type measures. Values that weren't measured are undefined, never 0. */
export interface MeasuredValues {
  'YUWELL-BPM': BloodPressureValues
  'Bioland-BPM': BloodPressureValues
  'PULSE-OXIMETER': OximeterValues
  /** Blood glucose in mmol/L. */
  'Bioland-BGM': { value: number }
  /** Body temperature in °C. */
  'Bioland-IT': { value: number }
  /** In kg and cm. Many scales don't measure the height. */
  SH: { weight: number; high?: number }
}

/**
 * The eleven values of a test strip, with the analyser's names as keys, such as `LEU` and `NIT`. Undetected ones are
 * missing.
 */
export type UrineReading = { devType: 'EMP-Ui' } & Readonly<Partial<Record<string, string>>>

/** The result of an ECG device. Values that weren't measured are 0 or missing. */
export interface EcgReading {
  result?: string
  /** The picture as a data URL. */
  picture?: string
  HeartRate?: number
  PWidth?: number
  PR_Interval?: number
  QRS_Duration?: number
  QT_Interval?: number
  QTc_Interval?: number
  P_Axis?: number
  QRS_Axis?: number
  T_Axis?: number
}

/** Types whose readings arrive as "getBleValue". The spirometer's records arrive as "copdRecord". */
export type ReadingType = keyof MeasuredValues

/** The data of a "getBleValue" event. */
export type DeviceReading<Type extends ReadingType = ReadingType> = {
  [Each in Type]: MeasuredValues[Each] & {
    devType: Each
    deviceId: string
    /** The name that the device reports, or an empty text. Shown as the origin of the values. */
    name: string
    /** In ms, 0 if unknown. Devices may send earlier readings, perhaps of another resident. */
    measuredAt: number
    /** Earliest possible start of the measurement, in ms. 0 if unknown. */
    startedAt: number
  }
}[Type]

/** What the blood-pressure monitor "YUWELL-BPM" is doing. */
export interface BpDeviceInfo {
  deviceId: string
  name: string
  battery: number | null
  runningState: 'measuring' | 'failed' | 'measured' | 'standby'
  /** When the last reading arrived, in ms. Reset to 0 when a measurement begins or the connection ends. */
  lastMeasureAt: number
  /** State of the current measurement or command, empty if there is none. */
  cmdState: '' | 'pending' | 'ok' | 'failed' | 'timeout' | 'nak'
  /** The problem and its remedy, as texts for the doctor. Empty if there is no problem. */
  cmdMsg: string
  cmdFix: string
  /** The device's error code for support, such as "error-5". */
  errTag: string
  connected: boolean
}

/** Driver for "YUWELL-BPM". The event "yuwellBpDeviceInfo" reports changes of the device info. */
export interface BloodPressureDriver extends DeviceDriver {
  getDeviceInfo(): BpDeviceInfo
  /**
   * `startMeasure` and `stopMeasure` throw errors for the doctor, for example if only the monitor's own button can start
   * a measurement.
   */
  startMeasure(): Promise<void>
  stopMeasure(): Promise<void>
  /** Requests all records stored in the monitor. They arrive as readings. */
  pullHistory(): Promise<void>
}

/** The last reading of the pulse oximeter, with null for values that weren't measured. */
export interface OximeterRealtime {
  spo2: number | null
  pr: number | null
  pi: number | null
  battery: number | null
  name: string
  /** In ms, 0 before the first reading. */
  updatedAt: number
}

/** Driver for "PULSE-OXIMETER". The event "oximeterRealtime" reports new values several times a second. */
export interface OximeterDriver extends DeviceDriver {
  getRealtime(): OximeterRealtime
}

export interface SpirometerDataQuality {
  /** 0 to 100. */
  score: number
  level: 'excellent' | 'good' | 'fair' | 'poor'
  issues: string[]
}

/** A message of the spirometer: a lung-function test or vital signs. Values that it doesn't contain are null. */
export interface CopdLungFunctionRecord {
  /** In breaths per minute. */
  respiratoryFrequency: number | null
  spO2: number | null
  heartRate: number | null
  /** In °C. */
  temperature: number | null
  /** Flows and volumes as the device reports them. */
  pef: number | null
  fev1: number | null
  fev025: number | null
  fvc: number | null
  mef75: number | null
  mef50: number | null
  mef25: number | null
  mmef: number | null
  fet: number | null
  /** As a fraction: 0.75. `fev1FvcPercent` is 75. */
  fev1Fvc: number | null
  fev1FvcPercent: number | null
  /** In percent of the value that is expected for this resident. */
  fev1Percent: number | null
  pefPercent: number | null
  testQuality: number | null
  /** The device's name for the kind of message, such as "db_ax_fvc". Empty for vital signs. */
  protocol: string
  /** True for a test that was just made. False for stored and repeated tests, and for vital signs. */
  isNewTest: boolean
  /** When the record arrived, in ms. */
  timestamp: number
  quality: SpirometerDataQuality
}

/**
 * Driver for "COPD-RESP". Connects only while a page needs it (`useDeviceSearch`) or the doctor asks for it. The event
 * "copdRecord" reports new records.
 */
export interface SpirometerDriver extends DeviceDriver {
  /** The newest record, even after the spirometer was disconnected. */
  getLatestData(): CopdLungFunctionRecord | null
  /** At most 50 records, newest first. */
  getDataHistory(): CopdLungFunctionRecord[]
  clearDataHistory(): void
}
