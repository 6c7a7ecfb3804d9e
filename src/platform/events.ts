import type { EventEmitter } from './index'

type Listener = (payload: never) => void

export function createEventEmitter<Payloads>(): EventEmitter<Payloads> {
  const listeners = new Map<keyof Payloads, Set<Listener>>()
  return {
    on(name, listener) {
      const set = listeners.get(name) ?? new Set()
      listeners.set(name, set.add(listener))
      return () => set.delete(listener)
    },
    emit(name, ...[payload]) {
      // A copy, because a listener may stop listening while it runs; one that fails doesn't silence the others.
      for (const listener of [...(listeners.get(name) ?? [])]) {
        try {
          listener(payload as never)
        } catch (error) {
          console.error(`监听「${String(name)}」时出错`, error)
        }
      }
    },
  }
}
