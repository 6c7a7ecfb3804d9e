/**
 * What the application knows of measuring devices. A page needs these:
 *
 * - `useReadings(devTypes, take)` in `use-readings.ts`: what the devices tell while the page is open, and whether it
 *   surely belongs to the page's resident. They are looked for as long as the page shows; `useDevicePage(devTypes)`
 *   there does only that. The spirometer's tests come through `useLungTests(take)`.
 * - `useDeviceLink(devType)` in `use-device-link.ts`: is the device bound and connected, in which words, and what
 *   the buttons beside it do. The same everywhere, from the start of the application.
 * - `useBindList()` in `bind-list.ts`; `findDevice`, `bindDevice` and `unbindDevice` in `binding.ts`.
 * - `bp`, `oxi` and `copd` in `blood-pressure/driver.ts`, `oximeter/driver.ts` and `spirometer/driver.ts`: what
 *   these three tell besides their readings.
 *
 * News travels as events (`events.ts`), commands are function calls.
 *
 * Inside, `link/` has what every kind shares: holding one link (`driver.ts`), finding the device again
 * (`reconnect.ts`) and saying how it is. A kind adds what its bytes mean (`frames.ts`) and where to listen for them
 * (`driver.ts`), and a line in `kinds.ts`. `times.ts` finds out when something was measured that a device may hand
 * over late or twice.
 */

/* ---- bound devices ----------------------------------------------------------------------------------- */

/** The kinds of device, by the codes that stored bindings and readings carry. */
export type DeviceType =
  | 'PULSE-OXIMETER'
  | 'Bioland-BPM'
  | 'YUWELL-BPM'
  | 'SH'
  | 'EMP-Ui'
  | 'Bioland-BGM'
  | 'Bioland-IT'
  | 'COPD-RESP'

/** Urine analysers speak no open protocol: their place in the list stays empty. */
export type ConnectableType = Exclude<DeviceType, 'EMP-Ui'>

/** One place for a device of each kind. Stored under "bindList", in the order in which the doctor sees them. */
export interface BindListRow {
  /** What the doctor reads: "血糖仪", or the bound device's name by the doctor. */
  title: string
  /** Identifier of the bound device, empty when none is. Means nothing to a person: show `name` instead. */
  bleMac: string
  devType: DeviceType
  id: number
  /** As the bound device calls itself: "YE666". Some don't. */
  name?: string
}

/** A device that the doctor has just chosen, not bound yet. */
export interface FoundDeviceRow {
  bleMac: string
  /** Not always the kind that was looked for: the monitors of one brand have a place of their own. */
  devType: ConnectableType
  title: string
  /** As the device calls itself; empty when it doesn't. */
  broadcastName: string
}

/* ---- connection -------------------------------------------------------------------------------------- */

export type LinkState = 'unbound' | 'connected' | 'connecting' | 'searching' | 'reconnecting' | 'disconnected'

/** The connection to one kind of device as people see it. */
export interface BleUiState {
  state: LinkState
  /** The same in words, often with more detail: "未连接，30s 后重试". */
  text: string
  /** The doctor has asked for the device and it is being looked for without a pause: offer to stop. */
  retryMode: boolean
}

/** What a view shows of one kind of device. Reactive. */
export interface DeviceConnection extends Readonly<BleUiState> {
  /** "血糖仪", or as the doctor has named the device. */
  readonly title: string
  readonly bound: boolean
  /** As the bound device calls itself; empty when it doesn't. */
  readonly name: string
  /** In percent; null without a connection or when the device doesn't tell. */
  readonly battery: number | null
  /** Looks for a bound device without a pause for three minutes, and asks the doctor nothing. */
  seek(): void
  /**
   * Does the same for a tap that wants nothing else. Call it right there: when the browser has forgotten the device,
   * its window opens and the doctor chooses it again.
   */
  reconnect(): Promise<void>
  /** Ends what these two began; a connected device stays connected. */
  stop(): void
  /** Lets a connected device go, until somebody wants it again. It stays bound. */
  disconnect(): void
}

/** The connection as the driver sees it. */
export interface DriverState {
  /** The link is up. */
  connected: boolean
  /** The device has agreed to report what it measures. */
  subscribed: boolean
  connecting: boolean
  /** Of the current or last device; empty before the first. */
  deviceId: string
  name: string
  statusDetail: string
  /** 0 to 100, null as long as the device hasn't told. */
  battery: number | null
  /** When the link came up, in ms; 0 without one. */
  connectedAt: number
}

/** What all drivers can do. Pages rarely need it: bound devices are connected by themselves. */
export interface DeviceDriver {
  getState(): DriverState
  /** What the device measures will arrive. */
  isConnected(): boolean
  /**
   * True when what the device measures will arrive, false when another call has put an end to this one. A second call
   * for the same device joins the first. Fails in words for the doctor.
   */
  connect(deviceId: string, name?: string, timeout?: number): Promise<boolean>
  /** Ends the link for good, until somebody connects again. */
  disconnect(): void
  /** The words that the connection state shows as its detail. */
  setStatusDetail(text: string): void
  /** Asks for the battery level, which then stands in the state. */
  refreshBattery(): Promise<void>
}

/* ---- readings ---------------------------------------------------------------------------------------- */

interface PressureValues {
  /** Systolic and diastolic, in whole mmHg whatever the device is set to. */
  highPressure: number
  lowPressure: number
  /** Beats a minute. */
  heart?: number
  meanArterial?: number
  /** What was wrong while measuring, in words: "测量中身体移动". The values are real all the same. */
  issues: string[]
}

interface OximeterValues {
  /** Oxygen saturation in percent. */
  spo2?: number
  /** Beats a minute. */
  pr?: number
  /** Perfusion index. */
  pi?: number
}

/** What each kind of device measures. What it didn't measure is absent, never 0. */
export interface MeasuredValues {
  'YUWELL-BPM': PressureValues
  'Bioland-BPM': PressureValues
  'PULSE-OXIMETER': OximeterValues
  /** Blood glucose in mmol/L. */
  'Bioland-BGM': { value: number }
  /** Body temperature in °C. */
  'Bioland-IT': { value: number }
  /** In kg and cm. Many scales don't measure the height. */
  SH: { weight: number; high?: number }
}

/** The eleven values of a strip by the analyser's names: `LEU`, `NIT`. What it didn't find is absent. */
export type UrineReading = { devType: 'EMP-Ui' } & Readonly<Partial<Record<string, string>>>

/** What an ECG device says of a trace. No value is 0 or absent. */
export interface EcgReading {
  /** The diagnosis. */
  result?: string
  /** The picture as a data address. */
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

/** The spirometer isn't among them: see `copd`. */
export type ReadingType = keyof MeasuredValues

/** What travels as "getBleValue". */
export type DeviceReading<Type extends ReadingType = ReadingType> = {
  [Each in Type]: MeasuredValues[Each] & {
    devType: Each
    deviceId: string
    /** As the device calls itself, for "measured with …"; empty when it doesn't. */
    name: string
    /** In ms; 0 when nobody knows. A device may hand over what it measured earlier, perhaps from somebody else. */
    measuredAt: number
    /** The measurement surely began no earlier, in ms; 0 when that is uncertain. */
    startedAt: number
  }
}[Type]

/* ---- blood-pressure monitor -------------------------------------------------------------------------- */

export interface BpDeviceInfo {
  deviceId: string
  name: string
  battery: number | null
  runningState: 'measuring' | 'failed' | 'measured' | 'standby'
  /** In ms, 0 before the first measurement. */
  lastMeasureAt: number
  /** How the measurement or command under way is going; empty when there is none. */
  cmdState: '' | 'pending' | 'ok' | 'failed' | 'timeout' | 'nak'
  /** What went wrong, and what to do about it, both empty when all is well. */
  cmdMsg: string
  cmdFix: string
  /** "error-5": the device's own code, for support. */
  errTag: string
  connected: boolean
}

/** "YUWELL-BPM". Readings arrive by themselves; the device info changes with "yuwellBpDeviceInfo". */
export interface BloodPressureDriver extends DeviceDriver {
  getDeviceInfo(): BpDeviceInfo
  /** Both fail in words for the doctor, for example when the monitor can only be started by its own button. */
  startMeasure(): Promise<void>
  stopMeasure(): Promise<void>
  /** Asks for everything in the monitor's memory. It arrives as readings with the time they were measured. */
  pullHistory(): Promise<void>
}

/* ---- pulse oximeter ---------------------------------------------------------------------------------- */

/** The last reading, null where nothing was measured. */
export interface OximeterRealtime {
  spo2: number | null
  pr: number | null
  pi: number | null
  battery: number | null
  name: string
  /** In ms, 0 before the first reading. */
  updatedAt: number
}

/** "PULSE-OXIMETER". Reports several times a second; "oximeterRealtime" tells each time. */
export interface OximeterDriver extends DeviceDriver {
  getRealtime(): OximeterRealtime
}

/* ---- spirometer -------------------------------------------------------------------------------------- */

export interface DataQuality {
  /** 0 to 100. */
  score: number
  level: 'excellent' | 'good' | 'fair' | 'poor'
  issues: string[]
}

/** One frame of the spirometer: a test of the lungs or vital signs. What it doesn't contain is null. */
export interface CopdLungFunctionRecord {
  /** Breaths a minute. */
  respiratoryFrequency: number | null
  spO2: number | null
  heartRate: number | null
  /** In °C. */
  temperature: number | null
  /** The flows and volumes as the device gives them. */
  pef: number | null
  fev1: number | null
  fev025: number | null
  fvc: number | null
  mef75: number | null
  mef50: number | null
  mef25: number | null
  mmef: number | null
  fet: number | null
  /** 0.75 is 75 %; `fev1FvcPercent` is 75. */
  fev1Fvc: number | null
  fev1FvcPercent: number | null
  /** In percent of what is expected of this person. */
  fev1Percent: number | null
  pefPercent: number | null
  testQuality: number | null
  /** The device's name for the frame; empty for vital signs. */
  protocol: string
  /** The lungs were tested just now. What the device had stored, or tells once more, is none. */
  isNewTest: boolean
  /** When it arrived, in ms. */
  timestamp: number
  quality: DataQuality
}

/** "COPD-RESP". Connects only while a page needs it (`useDevicePage`) or the doctor asks; "copdRecord" tells of news. */
export interface SpirometerDriver extends DeviceDriver {
  /** The newest record, also after the device is gone. */
  getLatestData(): CopdLungFunctionRecord | null
  /** At most 50, newest first. */
  getDataHistory(): CopdLungFunctionRecord[]
  clearDataHistory(): void
}
