/** Wraps methods of the platform's services, to observe calls, prevent them or return another result. */

type Method = (...args: never[]) => unknown
type MethodName<Service> = {
  [Name in keyof Service]: Service[Name] extends Method ? Name : never
}[keyof Service]

/** A function that gets the wrapped method and the caller's arguments. */
export type MethodWrapper<Call> = Call extends (...args: infer Args) => infer Result
  ? (method: Call, ...args: Args) => Result
  : never

const wrapInfoByMethod = new WeakMap<object, { wrapper: unknown; method: unknown }>()

function isWrappedBy(method: unknown, wrapper: unknown): boolean {
  const wrapInfo = typeof method === 'function' ? wrapInfoByMethod.get(method) : undefined
  return wrapInfo !== undefined && (wrapInfo.wrapper === wrapper || isWrappedBy(wrapInfo.method, wrapper))
}

/**
 * Wraps a method. The last added wrapper is called first. Returns the function that removes the wrapper, or undefined if
 * it was already added or the method doesn't exist.
 */
export function wrapMethod<Service extends object, Name extends MethodName<Service>>(
  service: Service,
  name: Name,
  wrapper: MethodWrapper<Service[Name]>,
): (() => void) | undefined {
  const method = service[name]
  if (typeof method !== 'function' || isWrappedBy(method, wrapper)) return undefined
  let isActive = true
  function wrappedMethod(this: unknown, ...args: unknown[]): unknown {
    if (!isActive) return Reflect.apply(method as Method, this, args)
    const callMethod = (...newArgs: unknown[]) => Reflect.apply(method as Method, this, newArgs)
    return Reflect.apply(wrapper, undefined, [callMethod, ...args])
  }
  wrapInfoByMethod.set(wrappedMethod, { wrapper, method })
  service[name] = wrappedMethod as Service[Name]
  return () => {
    isActive = false
    // A later wrapper may still call this one, which then only forwards the call.
    if (service[name] === wrappedMethod) service[name] = method
  }
}
