/** The one way to stand around what a device gives us: to look on, to hold back, or to answer instead. */

type Method = (...args: never[]) => unknown
type MethodName<Service> = {
  [Name in keyof Service]: Service[Name] extends Method ? Name : never
}[keyof Service]

/** Is handed the method as it was before, and what the caller gave. */
export type MethodWrapper<Call> = Call extends (...args: infer Args) => infer Result
  ? (method: Call, ...args: Args) => Result
  : never

const standing = new WeakMap<object, { around: unknown; method: unknown }>()

function standsAround(method: unknown, around: unknown): boolean {
  const outermost = typeof method === 'function' ? standing.get(method) : undefined
  return outermost !== undefined && (outermost.around === around || standsAround(outermost.method, around))
}

/**
 * Of several around one method the last one hears a call first. Answers what takes it away again; nothing when it stands
 * there already, or when this device has no such method.
 */
export function wrapMethod<Service extends object, Name extends MethodName<Service>>(
  service: Service,
  name: Name,
  around: MethodWrapper<Service[Name]>,
): (() => void) | undefined {
  const method = service[name]
  if (typeof method !== 'function' || standsAround(method, around)) return undefined
  let isOn = true
  function wrapped(this: unknown, ...args: unknown[]): unknown {
    if (!isOn) return Reflect.apply(method as Method, this, args)
    const call = (...changed: unknown[]) => Reflect.apply(method as Method, this, changed)
    return Reflect.apply(around, undefined, [call, ...args])
  }
  standing.set(wrapped, { around, method })
  service[name] = wrapped as Service[Name]
  return () => {
    isOn = false
    // Whoever came later still calls us.
    if (service[name] === wrapped) service[name] = method
  }
}
