/**
 * A deep copy through JSON text, which also takes the records that Vue watches. Stands in with a copy of the
 * fallback for an empty value, and with the fallback itself for one that contains itself.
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
