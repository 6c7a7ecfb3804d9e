/**
 * Copies a value through JSON, which also works for Vue's reactive records. Returns a copy of the fallback for an empty
 * value, and the fallback itself if copying fails.
 */
export function safeDeepClone<Value extends object>(value: Value): Value
export function safeDeepClone<Value, Fallback>(
  value: Value,
  fallback: Fallback,
): NonNullable<Value> | Fallback
export function safeDeepClone(value: unknown, fallback: unknown = []): unknown {
  try {
    return JSON.parse(JSON.stringify(value || fallback))
  } catch (error) {
    console.warn('A value could not be copied', error)
    return fallback
  }
}
