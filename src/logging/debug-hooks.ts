/** Makes functions callable by name in the browser's developer console, where a problem in the field is looked into. */
export function exposeToConsole(hooks: Record<`__${string}`, (...args: never[]) => unknown>): void {
  Object.assign(globalThis, hooks)
}
