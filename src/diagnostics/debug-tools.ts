import { computed, onScopeDispose, ref } from 'vue'
import { areDebugToolsOn, subscribeToDebugTools, switchDebugTools } from '@/config/debug-tools'

/** Returns the switch for the debugging tools, which appear in every page header. */
export function useDebugToolsSwitch() {
  const isOn = ref(areDebugToolsOn())
  onScopeDispose(
    subscribeToDebugTools(() => {
      isOn.value = areDebugToolsOn()
    }),
  )
  return computed({ get: () => isOn.value, set: switchDebugTools })
}
