import { type InjectionKey, onScopeDispose, type Ref, watch } from 'vue'
import { addLayer } from '@/platform/browser/layers'

/** Whether the surrounding popup is open. Its content stays mounted when it closes. */
export const popupShownKey: InjectionKey<Ref<boolean>> = Symbol('popup shown')

/** Lets the back key close what a component shows above the page. */
export function useCloseOnBack(shown: Ref<boolean>, close: () => void): void {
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
