import { computed, onScopeDispose, ref } from 'vue'
import { areDebugToolsOn, subscribeToDebugTools, switchDebugTools } from '@/config/debug-tools'

/** Switched on, they show in every header. */
export function useDebugTools() {
  const on = ref(areDebugToolsOn())
  onScopeDispose(
    subscribeToDebugTools(() => {
      on.value = areDebugToolsOn()
    }),
  )
  return computed({ get: () => on.value, set: switchDebugTools })
}
