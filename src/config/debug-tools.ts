/** Tools for whoever supports the doctors. The settings switch them on. */
import { platform } from '@/platform'

const KEY = 'appDebugTools'
const CHANGED = 'appDebugToolsChanged'

export const areDebugToolsOn = (): boolean => platform.storage.get(KEY) === true

export function switchDebugTools(on: boolean): void {
  platform.storage.set(KEY, on)
  platform.events.emit(CHANGED)
}

/** Answers the function that stops listening. */
export const subscribeToDebugTools = (listener: () => void): (() => void) =>
  platform.events.on(CHANGED, listener)
