/** Tells screen readers the label of an input, whether it is required, and what is wrong with it. */
import { type ComputedRef, computed, type InjectionKey, inject, provide } from 'vue'

export interface FieldAria {
  /** Read out when the input gets the focus, because the visible label isn't linked to it. */
  'aria-label'?: string
  'aria-required'?: true
  'aria-invalid'?: true
  'aria-describedby'?: string
}

const fieldAriaKey: InjectionKey<ComputedRef<FieldAria>> = Symbol('field marks')

export const provideFieldAria = (getAria: () => FieldAria) => provide(fieldAriaKey, computed(getAria))

/** Returns the attributes to `v-bind` on the input itself, or none outside a labelled field. */
export const useFieldAria = (): ComputedRef<FieldAria> =>
  inject(fieldAriaKey, () => computed(() => ({})), true)
