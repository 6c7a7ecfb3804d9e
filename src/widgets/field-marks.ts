/** What a screen reader is told of a box: that it is asked for, and what is wrong with it. */
import { type ComputedRef, computed, type InjectionKey, inject, provide } from 'vue'

export interface FieldMarks {
  /** For whoever comes to the box by key, past the label. */
  'aria-label'?: string
  'aria-required'?: true
  'aria-invalid'?: true
  'aria-describedby'?: string
}

const fieldMarks: InjectionKey<ComputedRef<FieldMarks>> = Symbol('field marks')

export const provideFieldMarks = (marks: () => FieldMarks) => provide(fieldMarks, computed(marks))

/** For `v-bind` on the box itself; nothing outside a labelled field. */
export const useFieldMarks = (): ComputedRef<FieldMarks> =>
  inject(fieldMarks, () => computed(() => ({})), true)
