/** Makes functions available in the browser's developer console, to investigate problems on a doctor's device. */
export function exposeToConsole(hooks: Record<`__${string}`, (...args: never[]) => unknown>): void {
  Object.assign(globalThis, hooks)
}
