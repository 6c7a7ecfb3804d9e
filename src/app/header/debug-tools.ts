/**
 * Tools for whoever supports the doctors. `__debugTools(true)` in the browser's developer console shows them in
 * every header, `__debugTools(false)` takes them away.
 */
import { onScopeDispose, ref } from 'vue'
import { exposeToConsole } from '@/logging/debug-hooks'
import { platform } from '@/platform'

const KEY = 'appDebugTools'
const CHANGED = 'appDebugToolsChanged'

const areOn = () => platform.storage.get(KEY) === true

export function useDebugTools() {
  const shown = ref(areOn())
  onScopeDispose(
    platform.events.on(CHANGED, () => {
      shown.value = areOn()
    }),
  )
  return shown
}

exposeToConsole({
  __debugTools(on: boolean) {
    platform.storage.set(KEY, on)
    platform.events.emit(CHANGED)
  },
})
