/**
 * Pending inputs: their typed text still has to be checked, looked up in the database, or clarified with the doctor. A
 * save completes them first.
 */
import { type InjectionKey, inject, onScopeDispose, provide } from 'vue'

/** Completes a pending input. Returns false if the doctor has to correct it before a save. */
type InputCompleter = () => Promise<boolean>

const inputCompletersKey: InjectionKey<Set<InputCompleter>> = Symbol('unsettled boxes')

/** Returns a function that completes the pending inputs of all components below. Call it before a save. */
export function providePendingInputs(): InputCompleter {
  const inputCompleters = new Set<InputCompleter>()
  provide(inputCompletersKey, inputCompleters)
  return async () => {
    for (const complete of inputCompleters) if (!(await complete())) return false
    return true
  }
}

/** Registers an input's completer, which runs before each save of the form around it. */
export function onBeforeSave(complete: InputCompleter): void {
  const inputCompleters = inject(inputCompletersKey, undefined)
  inputCompleters?.add(complete)
  onScopeDispose(() => inputCompleters?.delete(complete))
}
