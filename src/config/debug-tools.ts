/** Tools for support staff, switched on in the settings. */
import { platform } from '@/platform'

const DEBUG_TOOLS_KEY = 'appDebugTools'
const DEBUG_TOOLS_CHANGED_EVENT = 'appDebugToolsChanged'

export const areDebugToolsOn = (): boolean => platform.storage.get(DEBUG_TOOLS_KEY) === true

export function switchDebugTools(on: boolean): void {
  platform.storage.set(DEBUG_TOOLS_KEY, on)
  platform.events.emit(DEBUG_TOOLS_CHANGED_EVENT)
}

/** Returns the function that removes the listener. */
export const subscribeToDebugTools = (listener: () => void): (() => void) =>
  platform.events.on(DEBUG_TOOLS_CHANGED_EVENT, listener)
