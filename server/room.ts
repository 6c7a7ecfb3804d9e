/** Memory for what servers answer. Who finds none waits until others have given theirs back. */
import { EventEmitter, once } from 'node:events'

/** Of the room. Whoever takes no more never waits: nobody can log in or upload behind twenty tablets' photographs. */
const HARDLY_ANY = 0.001

interface Holder {
  bytes: number
  isWaiting: boolean
}

export function createMemoryBudget(limit: number) {
  /** The oldest first. */
  const holders = new Map<object, Holder>()
  const changes = new EventEmitter().setMaxListeners(0)

  /**
   * The older one goes first, or each would get a little and none enough. The oldest goes on in any case, or all of them
   * might wait for each other.
   */
  function mayTake(holder: Holder, bytes: number): boolean {
    if (holder.bytes + bytes <= limit * HARDLY_ANY) return true
    const all = [...holders.values()]
    const held = all.reduce((sum, one) => sum + one.bytes, bytes)
    return holder === all[0] || (held <= limit && holder === all.find(({ isWaiting }) => isWaiting))
  }

  return {
    async take(owner: object, bytes: number, signal: AbortSignal): Promise<void> {
      signal.throwIfAborted()
      const holder = holders.get(owner) ?? { bytes: 0, isWaiting: true }
      holders.set(owner, holder)
      holder.isWaiting = true
      while (!mayTake(holder, bytes)) await once(changes, 'change', { signal })
      holder.isWaiting = false
      holder.bytes += bytes
      changes.emit('change')
    },
    giveBack(owner: object): void {
      holders.delete(owner)
      changes.emit('change')
    },
  }
}
