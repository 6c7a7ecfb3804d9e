/**
 * What the blank records are made of. Blank records are shared and never changed: whoever fills one takes a copy
 * (`safeDeepClone`).
 */

/** A value for each of the keys. */
export const all =
  <Value>(value: Value) =>
  <Key extends string>(...keys: Key[]) =>
    Object.fromEntries(keys.map((key) => [key, value])) as Record<Key, Value>

export const texts = all('')
export const zeros = all(0)
export const lists = all<readonly unknown[]>([])

/** What the server keeps with every record, and whose record it is. */
export const identity = {
  ...texts('createUser', 'createDept', 'createTime', 'updateUser', 'updateTime', 'status'),
  isDeleted: 0,
  ...texts('tenantId', 'infoNum', 'certNumId', 'residentName', 'examNum', 'visitId', 'barcodeNum'),
}
