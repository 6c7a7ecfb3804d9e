/** Tools for support staff, switched on in the settings. */
import { platform } from '@/platform'

const STORAGE_KEY = 'appDebugTools'
const CHANGE_EVENT = 'appDebugToolsChanged'

export const areDebugToolsOn = (): boolean => platform.storage.get(STORAGE_KEY) === true

export function switchDebugTools(on: boolean): void {
  platform.storage.set(STORAGE_KEY, on)
  platform.events.emit(CHANGE_EVENT)
}

/** Returns the function that removes the listener. */
export const subscribeToDebugTools = (listener: () => void): (() => void) =>
  platform.events.on(CHANGE_EVENT, listener)
