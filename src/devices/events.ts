/** Events of measuring devices. */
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
    /** A device has sent a reading. Pages use `useReadings` instead, which also checks whose reading it is. */
    getBleValue: { data: DeviceReading }
    /** No driver emits the next two events yet: urine analysers and ECG devices have no open protocol. */
    urineReading: UrineReading
    onECGAResult: EcgReading
    /** Emitted several times a second while a finger is in the oximeter. */
    oximeterRealtime: OximeterRealtime
    /** The spirometer has sent a record. Pages use `useLungTests` instead. */
    copdRecord: CopdLungFunctionRecord
    /** The blood-pressure monitor's measurement state, connection or battery level has changed. */
    yuwellBpDeviceInfo: BpDeviceInfo

    /** The connection state of a device type has changed. Pages use `useDeviceConnection` instead. */
    yuwellBpStatus: BleUiState
    oximeterStatus: BleUiState
    copdBleStatus: BleUiState
    pressureStatus: BleUiState
    glucoseStatus: BleUiState
    thermometerStatus: BleUiState
    scaleStatus: BleUiState

    bindListChanged: undefined
    /** Opens the popup with the bound devices. */
    openBleDevicePopup: undefined
  }
}
