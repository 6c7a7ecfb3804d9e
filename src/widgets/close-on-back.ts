import { type InjectionKey, onScopeDispose, type Ref, watch } from 'vue'
import { addLayer } from '@/platform/layers'

/** Tells a popup's content whether the popup is open. The content stays mounted while the popup is closed. */
export const popupShownKey: InjectionKey<Ref<boolean>> = Symbol('popup shown')

/** Lets the back key close a popup or menu. */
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
