/** The events around measuring devices. Those who raise them and those who hear them don't know each other. */
import type {
  BleUiState,
  BpDeviceInfo,
  CopdLungFunctionRecord,
  DeviceReading,
  EcgReading,
  OximeterRealtime,
  UrineReading,
} from './types'

declare module '@/platform' {
  interface AppEvents {
    /** A device has measured something. Pages listen through `useReadings`, which knows whom the reading is for. */
    getBleValue: { data: DeviceReading }
    /** No driver raises the next two yet: urine analysers and ECG devices speak no open protocol. */
    urineReading: UrineReading
    onECGAResult: EcgReading
    /** Several times a second while a finger is in the oximeter. */
    oximeterRealtime: OximeterRealtime
    /** The spirometer has told something. Pages listen through `useLungTests`. */
    copdRecord: CopdLungFunctionRecord
    /** The monitor measures, has failed, or tells its battery level. */
    yuwellBpDeviceInfo: BpDeviceInfo

    /** A connection has changed, one event for each kind of device. Pages read it from `useDeviceLink`. */
    yuwellBpStatus: BleUiState
    oximeterStatus: BleUiState
    copdBleStatus: BleUiState
    pressureStatus: BleUiState
    glucoseStatus: BleUiState
    thermometerStatus: BleUiState
    scaleStatus: BleUiState

    /** A device was bound or unbound. */
    bindListChanged: undefined
    /** Some page wants the window with the bound devices. */
    openBleDevicePopup: undefined
  }
}
