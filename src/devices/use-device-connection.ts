/*
 * Gives a component a reactive view of one device type, built from two sources: the driver's
 * connection state with its battery level, and the bind list's row for that type. An event of the
 * driver replaces the snapshot in `uiState`, and the computed fields follow it. The actions go to
 * the device's reconnector or to the binding functions.
 */
import { computed, onScopeDispose, reactive, shallowRef } from 'vue'
import { platform } from '@/platform'
import { getTypeTitle, useBindList } from './bind-list'
import { disconnectDevice, reconnectDevice } from './binding'
import { devicesByType } from './supported-devices'
import type { ConnectableDeviceType, DeviceConnection } from './types'

export function useDeviceConnection(devType: ConnectableDeviceType): DeviceConnection {
  const { driver, reconnector } = devicesByType[devType]
  // Builds a new object on each call, because a `shallowRef` notifies its readers when its value
  // is replaced, not when a field inside changes.
  const getUiState = () => ({ ...driver.connectionState.getUI(), battery: driver.getState().battery })
  const uiState = shallowRef(getUiState())
  onScopeDispose(
    platform.events.on(driver.connectionState.event, () => {
      uiState.value = getUiState()
    }),
  )
  const bindList = useBindList()
  const bindListRow = computed(() => bindList.value.find((candidate) => candidate.devType === devType))
  return reactive({
    title: computed(() => bindListRow.value?.title || getTypeTitle(devType)),
    bound: computed(() => Boolean(bindListRow.value?.bleMac)),
    name: computed(() => bindListRow.value?.name ?? ''),
    battery: computed(() => uiState.value.battery),
    state: computed(() => uiState.value.state),
    text: computed(() => uiState.value.text),
    retryMode: computed(() => uiState.value.retryMode),
    seek: () => reconnector.onReconnectRequest(),
    reconnect: () => reconnectDevice(devType),
    stop: () => reconnector.stopForcedRetry(),
    disconnect: () => disconnectDevice(devType),
  })
}
