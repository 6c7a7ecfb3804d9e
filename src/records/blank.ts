/**
 * What the blank records are made of. Blank records are shared and never changed: whoever fills one takes a copy
 * (`safeDeepClone`).
 */

/** A value for each of the keys. */
export const fillKeysWith =
  <Value>(value: Value) =>
  <Key extends string>(...keys: Key[]) =>
    Object.fromEntries(keys.map((key) => [key, value])) as Record<Key, Value>

export const createEmptyTexts = fillKeysWith('')
export const createZeros = fillKeysWith(0)
export const createEmptyLists = fillKeysWith<readonly unknown[]>([])

/** What the server keeps with every record, and whose record it is. */
export const blankCommonFields = {
  ...createEmptyTexts('createUser', 'createDept', 'createTime', 'updateUser', 'updateTime', 'status'),
  isDeleted: 0,
  ...createEmptyTexts('tenantId', 'infoNum', 'certNumId', 'residentName', 'examNum', 'visitId', 'barcodeNum'),
}
