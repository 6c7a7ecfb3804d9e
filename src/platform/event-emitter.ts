import type { EventEmitter } from './index'

type Listener = (payload: never) => void

export function createEventEmitter<Payloads>(): EventEmitter<Payloads> {
  const listenersByEvent = new Map<keyof Payloads, Set<Listener>>()
  return {
    on(name, listener) {
      const listeners = listenersByEvent.get(name) ?? new Set()
      listenersByEvent.set(name, listeners.add(listener))
      return () => listeners.delete(listener)
    },
    emit(name, ...[payload]) {
      // Loops over a copy, because listeners may remove themselves. If one listener fails, the others still run.
      for (const listener of [...(listenersByEvent.get(name) ?? [])]) {
        try {
          listener(payload as never)
        } catch (error) {
          console.error(`监听「${String(name)}」时出错`, error)
        }
      }
    },
  }
}
