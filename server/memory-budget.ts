/** Limits the memory for server replies. A reply that finds none waits until others release theirs. */
import { EventEmitter, once } from 'node:events'

/** Share of the limit that a reply may use without waiting, so that logins and uploads don't wait behind photographs. */
const NO_WAIT_SHARE = 0.001

interface Reservation {
  bytes: number
  isWaiting: boolean
}

export function createMemoryBudget(limit: number) {
  /** By owner, the oldest first. */
  const reservations = new Map<object, Reservation>()
  const changeEvents = new EventEmitter().setMaxListeners(0)

  /**
   * Lets waiting replies continue one after another: if each got a part of the memory, none could finish. The oldest
   * reply never waits, even beyond the limit, so that they can't all wait for each other.
   */
  function canReserve(reservation: Reservation, bytes: number): boolean {
    if (reservation.bytes + bytes <= limit * NO_WAIT_SHARE) return true
    const allReservations = [...reservations.values()]
    const reservedBytes = allReservations.reduce((sum, other) => sum + other.bytes, bytes)
    return (
      reservation === allReservations[0] ||
      (reservedBytes <= limit && reservation === allReservations.find(({ isWaiting }) => isWaiting))
    )
  }

  return {
    async take(owner: object, bytes: number, signal: AbortSignal): Promise<void> {
      signal.throwIfAborted()
      const reservation = reservations.get(owner) ?? { bytes: 0, isWaiting: true }
      reservations.set(owner, reservation)
      reservation.isWaiting = true
      while (!canReserve(reservation, bytes)) await once(changeEvents, 'change', { signal })
      reservation.isWaiting = false
      reservation.bytes += bytes
      changeEvents.emit('change')
    },
    giveBack(owner: object): void {
      reservations.delete(owner)
      changeEvents.emit('change')
    },
  }
}
