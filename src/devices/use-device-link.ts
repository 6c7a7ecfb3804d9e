import { computed, onScopeDispose, reactive, shallowRef } from 'vue'
import { platform } from '@/platform'
import { getTypeTitle, useBindList } from './bind-list'
import { reconnectDevice } from './binding'
import { kinds } from './kinds'
import type { ConnectableType, DeviceLink } from './types'

export function useDeviceLink(devType: ConnectableType): DeviceLink {
  const { driver, reconnect } = kinds[devType]
  const ui = shallowRef(driver.connection.getUI())
  onScopeDispose(
    platform.events.on(driver.connection.event, (now) => {
      ui.value = now
    }),
  )
  const rows = useBindList()
  const row = computed(() => rows.value.find((candidate) => candidate.devType === devType))
  return reactive({
    title: computed(() => row.value?.title || getTypeTitle(devType)),
    bound: computed(() => Boolean(row.value?.bleMac)),
    state: computed(() => ui.value.state),
    text: computed(() => ui.value.text),
    retryMode: computed(() => ui.value.retryMode),
    reconnect: () => reconnectDevice(devType),
    stop: () => reconnect.stopForcedRetry(),
  })
}
