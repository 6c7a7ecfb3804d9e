/**
 * Inputs whose typed text still has to be looked up in the database, or clarified with the doctor. A save waits for
 * them.
 */
import { type InjectionKey, inject, onScopeDispose, provide } from 'vue'

/** Returns false if the form can't be saved as it is. */
type CompleteInput = () => Promise<boolean>

const pendingInputsKey: InjectionKey<Set<CompleteInput>> = Symbol('unsettled boxes')

/** Returns the function that a save calls first: it completes all inputs in the components below. */
export function providePendingInputs(): CompleteInput {
  const pendingInputs = new Set<CompleteInput>()
  provide(pendingInputsKey, pendingInputs)
  return async () => {
    for (const complete of pendingInputs) if (!(await complete())) return false
    return true
  }
}

export function usePendingInput(complete: CompleteInput): void {
  const pendingInputs = inject(pendingInputsKey, undefined)
  pendingInputs?.add(complete)
  onScopeDispose(() => pendingInputs?.delete(complete))
}
