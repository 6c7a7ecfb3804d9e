/*
 * Joins the connection state of one driver with the bind list's row for the same type, and offers
 * both as one reactive object. State flows in through the driver's event, and commands flow out
 * through the four functions at the end.
 */
import { computed, onScopeDispose, reactive, shallowRef } from 'vue'
import { platform } from '@/platform'
import { getTypeTitle, useBindList } from './bind-list'
import { disconnectDevice, reconnectDevice } from './binding'
import { devicesByType } from './kinds'
import type { ConnectableType, DeviceConnection } from './types'

export function useDeviceConnection(devType: ConnectableType): DeviceConnection {
  const { driver, reconnect } = devicesByType[devType]
  const read = () => ({ ...driver.connection.getUI(), battery: driver.getState().battery })
  const ui = shallowRef(read())
  onScopeDispose(
    platform.events.on(driver.connection.event, () => {
      ui.value = read()
    }),
  )
  const rows = useBindList()
  // Undefined while the list has no row of this type. Then the type's own title is shown, `bound`
  // is false and the name is empty.
  const row = computed(() => rows.value.find((candidate) => candidate.devType === devType))
  // `reactive` unwraps the computed refs, so callers read the fields without `.value`.
  return reactive({
    title: computed(() => row.value?.title || getTypeTitle(devType)),
    bound: computed(() => Boolean(row.value?.bleMac)),
    name: computed(() => row.value?.name ?? ''),
    battery: computed(() => ui.value.battery),
    state: computed(() => ui.value.state),
    text: computed(() => ui.value.text),
    retryMode: computed(() => ui.value.retryMode),
    seek: () => reconnect.onReconnectRequest(),
    reconnect: () => reconnectDevice(devType),
    stop: () => reconnect.stopForcedRetry(),
    disconnect: () => disconnectDevice(devType),
  })
}
