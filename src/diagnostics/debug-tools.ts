import { computed, onScopeDispose, ref } from 'vue'
import { areDebugToolsOn, onDebugToolsChange, switchDebugTools } from '@/config/debug-tools'

/** Switched on, they show in every header. */
export function useDebugTools() {
  const on = ref(areDebugToolsOn())
  onScopeDispose(
    onDebugToolsChange(() => {
      on.value = areDebugToolsOn()
    }),
  )
  return computed({ get: () => on.value, set: switchDebugTools })
}
