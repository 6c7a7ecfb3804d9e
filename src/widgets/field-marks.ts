/** What a screen reader is told of a box: that it is asked for, and what is wrong with it. */
import { type ComputedRef, computed, type InjectionKey, inject, provide } from 'vue'

export interface FieldAria {
  /** For whoever comes to the box by key, past the label. */
  'aria-label'?: string
  'aria-required'?: true
  'aria-invalid'?: true
  'aria-describedby'?: string
}

const fieldMarks: InjectionKey<ComputedRef<FieldAria>> = Symbol('field marks')

export const provideFieldAria = (marks: () => FieldAria) => provide(fieldMarks, computed(marks))

/** For `v-bind` on the box itself; nothing outside a labelled field. */
export const useFieldAria = (): ComputedRef<FieldAria> => inject(fieldMarks, () => computed(() => ({})), true)
