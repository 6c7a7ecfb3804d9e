/**
 * Boxes that find out with the database, or with the doctor, what a typed text means. Who types and saves at once is
 * faster than that, so a save waits for them.
 */
import { type InjectionKey, inject, onScopeDispose, provide } from 'vue'

/** Answers false when nothing can be saved as it stands. */
type Settle = () => Promise<boolean>

const boxesKey: InjectionKey<Set<Settle>> = Symbol('unsettled boxes')

/** For whoever saves what stands in the boxes below: settles them now. */
export function providePendingInputs(): Settle {
  const boxes = new Set<Settle>()
  provide(boxesKey, boxes)
  return async () => {
    for (const settle of boxes) if (!(await settle())) return false
    return true
  }
}

export function usePendingInput(settle: Settle): void {
  const boxes = inject(boxesKey, undefined)
  boxes?.add(settle)
  onScopeDispose(() => boxes?.delete(settle))
}
