/**
 * Inputs whose typed text still has to be looked up in the database, or clarified with the doctor. A save waits for
 * them.
 */
import { type InjectionKey, inject, onScopeDispose, provide } from 'vue'

/** Returns false if the form can't be saved as it is. */
type SettleInput = () => Promise<boolean>

const pendingInputsKey: InjectionKey<Set<SettleInput>> = Symbol('unsettled boxes')

/** Returns the function that a save calls first: it settles all inputs in the components below. */
export function providePendingInputs(): SettleInput {
  const pendingInputs = new Set<SettleInput>()
  provide(pendingInputsKey, pendingInputs)
  return async () => {
    for (const settle of pendingInputs) if (!(await settle())) return false
    return true
  }
}

export function usePendingInput(settle: SettleInput): void {
  const pendingInputs = inject(pendingInputsKey, undefined)
  pendingInputs?.add(settle)
  onScopeDispose(() => pendingInputs?.delete(settle))
}
