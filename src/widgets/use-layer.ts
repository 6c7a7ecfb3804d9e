import { onScopeDispose, type Ref, watch } from 'vue'
import { addLayer } from '@/platform/browser/layers'

/** Lets the back key close something that the widget shows above the page. */
export function useLayer(shown: Ref<boolean>, close: () => void): void {
  let removeLayer: (() => void) | undefined
  watch(
    shown,
    (isShown) => {
      removeLayer?.()
      removeLayer = isShown ? addLayer(close) : undefined
    },
    { immediate: true },
  )
  onScopeDispose(() => removeLayer?.())
}
