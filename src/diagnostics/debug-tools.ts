/** Tools for whoever supports the doctors: switched on in the settings, they show in every header. */
import { computed, onScopeDispose, ref } from 'vue'
import { platform } from '@/platform'

const KEY = 'appDebugTools'
const CHANGED = 'appDebugToolsChanged'

const areOn = () => platform.storage.get(KEY) === true

export function useDebugTools() {
  const on = ref(areOn())
  onScopeDispose(
    platform.events.on(CHANGED, () => {
      on.value = areOn()
    }),
  )
  return computed({
    get: () => on.value,
    set(value) {
      platform.storage.set(KEY, value)
      platform.events.emit(CHANGED)
    },
  })
}
