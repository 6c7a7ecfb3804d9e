import { type InjectionKey, onScopeDispose, type Ref, watch } from 'vue'
import { addLayer } from '@/platform/browser/layers'

/** For what stands in a popup, which stays when that closes: whether it is open. */
export const popupShownKey: InjectionKey<Ref<boolean>> = Symbol('popup shown')

/** Lets the back key close something that the widget shows above the page. */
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
