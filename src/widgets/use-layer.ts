import { type InjectionKey, onScopeDispose, type Ref, watch } from 'vue'
import { addLayer } from '@/platform/browser/layers'

/** Tells the content of a popup whether the popup is open, because the content stays mounted. */
export const popupShownKey: InjectionKey<Ref<boolean>> = Symbol('popup shown')

/** Lets the back key close what a component shows above the page. */
export function useCloseOnBack(isOpen: Ref<boolean>, close: () => void): void {
  let removeLayer: (() => void) | undefined
  watch(
    isOpen,
    (isShown) => {
      removeLayer?.()
      removeLayer = isShown ? addLayer(close) : undefined
    },
    { immediate: true },
  )
  onScopeDispose(() => removeLayer?.())
}
