/**
 * Pending inputs: their typed text still has to be checked, looked up in the database, or clarified with the doctor. A
 * save completes them first.
 */
import { type InjectionKey, inject, onScopeDispose, provide } from 'vue'

/** Completes a pending input. Returns false if the doctor has to correct it before a save. */
type InputCompleter = () => Promise<boolean>

const pendingInputsKey: InjectionKey<Set<InputCompleter>> = Symbol('unsettled boxes')

/** Collects the pending inputs of all components below. Returns the function that completes them before a save. */
export function providePendingInputs(): InputCompleter {
  const pendingInputs = new Set<InputCompleter>()
  provide(pendingInputsKey, pendingInputs)
  return async () => {
    for (const complete of pendingInputs) if (!(await complete())) return false
    return true
  }
}

export function usePendingInput(complete: InputCompleter): void {
  const pendingInputs = inject(pendingInputsKey, undefined)
  pendingInputs?.add(complete)
  onScopeDispose(() => pendingInputs?.delete(complete))
}
